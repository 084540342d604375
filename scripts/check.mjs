// Types, lint, texts and import directions, side by side.
import { spawn } from 'node:child_process'
import { prepare, tool } from './setup.mjs'

await prepare({ forTests: true })

/**
 * Each value is a script and its arguments, run by this same Node. The name "translations" is also
 * compared where the results are printed.
 */
const checks = {
  'types of the pure rooms': [tool('typescript-compiler', 'tsc'), '-p', 'types/tsconfig.pure.json'],
  'types of the page': [tool('typescript-compiler', 'tsc'), '-p', 'types/tsconfig.page.json'],
  'types of the host': [tool('typescript-compiler', 'tsc'), '-p', 'types/tsconfig.host.json'],
  'types of tests and tools': [tool('typescript-compiler', 'tsc'), '-p', 'tsconfig.json'],
  'format and lint': [tool('@biomejs/biome', 'biome'), 'check', '.'],
  'import directions': ['scripts/check-imports.mjs'],
  'English texts': ['scripts/check-texts.mjs'],
  translations: ['scripts/check-translations.mjs'],
}

/**
 * A failing check resolves like any other, with its code. Waiting for `close` means both streams
 * have ended, so no output is cut off; a check killed by a signal has the code null, and counts as
 * failed.
 */
const run = ([script, ...args]) =>
  new Promise((done) => {
    let output = ''
    const child = spawn(process.execPath, [script, ...args])
    child.stdout.on('data', (data) => (output += data))
    child.stderr.on('data', (data) => (output += data))
    child.on('close', (code) => done({ code, output }))
  })

/**
 * Results keep the order of the table, whichever check ends first.
 */
const results = await Promise.all(
  Object.entries(checks).map(async ([name, command]) => ({ name, ...(await run(command)) })),
)
for (const { name, code, output } of results) {
  console.log(`${code === 0 ? '✓' : '✗'} ${name}`)
  // Without --release that check passes while texts are still missing, so its list is shown even
  // then.
  if (code !== 0 || (name === 'translations' && output)) console.log(output.trimEnd())
}
process.exitCode = results.some(({ code }) => code !== 0) ? 1 : 0
