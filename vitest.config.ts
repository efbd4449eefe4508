import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { iconDrawings } from './client/icon-drawings.ts'
import { defineConfig } from 'vitest/config'

const alias = { '@': fileURLToPath(new URL('client/src', import.meta.url)) }

export default defineConfig({
  test: {
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'server',
          environment: 'node',
          include: ['{common,server,desktop,scripts}/**/*.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        plugins: [vue(), iconDrawings],
        resolve: { alias },
        test: {
          name: 'client',
          testTimeout: 30_000,
          environment: 'happy-dom',
          include: ['client/src/**/*.test.ts'],
        },
      },
      {
        test: {
          name: 'journeys',
          environment: 'node',
          include: ['tests/**/*.test.ts'],
          testTimeout: 120_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
})
