import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    globalSetup: 'scripts/temporary-folder-for-tests.mjs',
    projects: [
      {
        test: {
          name: 'unit',
          sequence: { groupOrder: 0 },
          include: ['src/**/*.test.{ts,tsx}', 'scripts/**/*.test.ts'],
          // A test of a component asks for a page with `// @vitest-environment jsdom`.
          environment: 'node',
          setupFiles: ['scripts/page-for-tests.mjs'],
          // These only end what hangs: a busy machine takes many times as long as a quiet one.
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
        },
      },
      {
        test: {
          name: 'e2e',
          globalSetup: 'e2e/serve-builder-pages.ts',
          // After the others: these measure and wait, and want the machine for themselves.
          sequence: { groupOrder: 1 },
          include: ['e2e/**/*.test.ts'],
          environment: 'node',
          // Else files made here would look like nothing.
          css: true,
          testTimeout: 240_000,
          hookTimeout: 240_000,
          expect: { poll: { timeout: 60_000 } },
          // Each file opens a browser of its own.
          maxWorkers: 3,
        },
      },
    ],
  },
})
