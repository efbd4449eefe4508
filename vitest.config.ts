import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { iconDrawings } from './client/icon-drawings.ts'
import { defineConfig } from 'vitest/config'

const alias = { '@': fileURLToPath(new URL('client/src', import.meta.url)) }

/** Limits that only something stuck reaches, also on a busy machine. */
const limits = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 60_000 } } }

export default defineConfig({
  test: {
    silent: 'passed-only',
    // the rest is for the servers, browsers and transcoders that tests start
    maxWorkers: '50%',
    projects: [
      {
        test: {
          name: 'server',
          environment: 'node',
          include: ['{common,server,desktop,scripts}/**/*.test.ts'],
          ...limits,
        },
      },
      {
        plugins: [vue(), iconDrawings],
        resolve: { alias },
        test: {
          name: 'client',
          ...limits,
          environment: 'happy-dom',
          // a hundred small files: to start a process for each took as long as all their tests
          pool: 'threads',
          include: ['client/src/**/*.test.ts'],
        },
      },
      {
        test: {
          name: 'journeys',
          environment: 'node',
          include: ['tests/**/*.test.ts'],
          // A browser on a strange machine may stumble once; here a journey that fails once has a race to mend.
          retry: process.env.CI ? 1 : 0,
          ...limits,
        },
      },
    ],
  },
})
