/*
 * Sets the lint rules for the program, above all which folder may import from which. The two lists
 * of rooms are turned into one config block per room, and these are spread into the exported
 * config after the general rules. Tests are exempt from the import limits.
 */
import vue from 'eslint-plugin-vue'
import prettier from 'eslint-config-prettier'
import { defineConfig } from 'eslint/config'
import tseslint from 'typescript-eslint'

/** Rooms in the order in which they may use each other: each imports only from those before it. */
const serverRooms = ['log', 'store', 'media', 'rights', 'tasks', 'live', 'api', 'web']
/**
 * The order is the rule here, too: moving a name changes what its room and its neighbours may
 * import.
 */
const clientRooms = [
  'core',
  'kit',
  'text',
  'media',
  'capture',
  'map',
  'projects',
  'publications',
  'makes',
  'accounts',
  'admin',
  'app',
]

/** What a virus scanner or a sync program may forbid for a moment. */
const patient = ['node:fs/promises', 'node:fs'].map((name) => ({
  name,
  importNames: ['rename', 'rm', 'unlink', 'rmSync', 'unlinkSync'],
  message: 'Take it from server/store/disk/patience.ts, which tries again while others hold the file.',
}))

/**
 * Each room is closed to the rooms after it: 'rights' at place 3 gets slice(4), which is tasks,
 * live, api and web. The last room gets an empty list and is closed only to the other half.
 */
const doors = [
  ...serverRooms.map((room, place) => closed(`server/${room}`, serverRooms.slice(place + 1), 'server')),
  ...clientRooms.map((room, place) =>
    closed(`client/src/${room}`, clientRooms.slice(place + 1), 'client/src'),
  ),
]

function closed(room, later, half) {
  const others = half === 'server' ? ['**/client/**'] : ['**/server/**']
  return {
    files: [`${room}/**/*.{ts,vue}`],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          paths: half === 'server' ? patient : [],
          patterns: [
            {
              group: [
                ...later.flatMap((name) => [`../${name}/**`, `../../${name}/**`, `@/${name}/**`]),
                ...others,
              ],
              message: 'Doors open one way: this room may not import from there.',
            },
          ],
        },
      ],
    },
  }
}

/**
 * Where blocks match the same file, a later one replaces the options of the same rule, so a second
 * 'no-restricted-imports' for a room would drop its doors. Prettier's config comes last to switch
 * off formatting rules set before it.
 */
export default defineConfig(
  { ignores: ['dist', 'node_modules', 'content'] },
  tseslint.configs.recommended,
  vue.configs['flat/recommended'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
    rules: {
      'vue/multi-word-component-names': 'off',
      'vue/require-default-prop': 'off',
      'vue/prop-name-casing': 'off',
      'vue/no-v-html': 'error',
    },
  },
  {
    rules: {
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_', varsIgnorePattern: '^_' }],
      'no-undef': 'off',
    },
  },
  {
    files: ['common/**/*.ts'],
    ignores: ['**/*.test.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        { patterns: [{ regex: '^(?!\\./)', message: 'common/ imports nothing.' }] },
      ],
    },
  },
  {
    files: ['client/src/**/*.{ts,vue}'],
    ignores: ['**/*.test.ts', 'client/src/kit/layout/later.ts', 'client/src/core/i18n/*'],
    rules: {
      'no-restricted-syntax': [
        'error',
        {
          selector: 'CallExpression[callee.name="defineAsyncComponent"], AwaitExpression > ImportExpression',
          message:
            'Load late components through `later` (kit/layout/later.ts) and other parts through `loadLate` (core/page/late.ts), which say so when a part is missing.',
        },
      ],
    },
  },
  ...doors,
  prettier,
)
