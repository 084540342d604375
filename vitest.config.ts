import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'

/** What starts a host, takes the browser's own functions away or measures: each file in a process of its own. */
const alone = [
  'src/{host,desktop}/**/*.test.ts',
  'scripts/**/*.test.ts',
  'src/debugger/add-request/public-requests.test.ts',
  'src/debugger/session/requests.test.ts',
  'src/debugger/session/credentials.test.ts',
  'src/debugger/session/copied-commands.test.ts',
  'src/debugger/session/imported-requests.test.ts',
  'src/debugger/update-spec/shared-requests.test.ts',
  'src/ui-kit/chunk-error-boundary.test.tsx',
  'src/datamodel/core/entities/extract-entities.test.ts',
  'src/editor/languages/tokens.test.ts',
  'src/openapi/parse-spec.test.ts',
  'src/openapi/secrets/without-secrets.test.ts',
  'src/request/model/request-error.test.ts',
  'src/review/model/hunks.test.ts',
  'src/snippets/example.test.ts',
  'src/ui-kit/markdown/render-markdown.test.ts',
]

const quick = {
  sequence: { groupOrder: 0 },
  // A test of a component asks for a page with `// @vitest-environment jsdom`.
  environment: 'node',
  setupFiles: ['scripts/page-for-tests.mjs'],
  // These only end what hangs: a busy machine takes many times as long as a quiet one.
  testTimeout: 120_000,
  hookTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
}

export default defineConfig({
  test: {
    globalSetup: 'scripts/temporary-folder-for-tests.mjs',
    // A process that has grown so large makes way for a new one.
    vmMemoryLimit: '1GB',
    projects: [
      {
        test: {
          ...quick,
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: alone,
          // A world of its own for each file, but no process: to start one and load a page there takes longer than most
          // tests.
          pool: 'vmForks',
        },
      },
      { test: { ...quick, name: 'alone', include: alone } },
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
          // Nothing moves, and code that runs only once is not optimised: a quarter less work.
          env: {
            KORRINDAL_BROWSER_FLAGS:
              '--force-prefers-reduced-motion --js-flags=--no-opt,--no-maglev --disable-gpu',
          },
          // Each file opens a browser of its own, which keeps a core busy while the test doesn't wait for it.
          maxWorkers: availableParallelism() < 8 ? 3 : 8,
          // Where several browsers share a busy machine, one step in some ten thousand gets lost. What is wrong fails twice.
          retry: 1,
        },
      },
    ],
  },
})
