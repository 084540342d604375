/*
 * Runs small Node scripts as checks to see their status and kept output, and looks up commands in
 * a temporary project whose package.json and lock file change on the way.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { checkCommands } from './commands'
import { runCheck } from './run-check'

// The first two print more than is kept, so their last word is there only if the beginning is what
// gets cut. The third ends by a signal and has no exit code, which makes it an error and not a
// failed test.
test.each([
  ['console.log("x".repeat(30_000), "fine")', 'pass'],
  ['console.log("x".repeat(30_000), "wrong"); process.exitCode = 3', 'fail'],
  ['process.kill(process.pid, "SIGKILL")', 'error'],
])('what a check comes to, and the end of what it says: %s', async (code, status) => {
  const command = { kind: 'test', title: 'Tests', command: process.execPath, args: ['-e', code] } as const
  const evidence = await runCheck(process.cwd(), command as never, new AbortController().signal)
  expect(evidence.status).toBe(status)
  if (status !== 'error') expect(evidence.stdout).toMatch(/x (?:fine|wrong)\n$/)
})

test('checks are what the project calls so, run by what it is installed with', async () => {
  const root = await mkdtemp(join(tmpdir(), 'checks-'))
  const commands = async (scripts: object) => {
    await writeFile(join(root, 'package.json'), JSON.stringify({ scripts }))
    const found = await checkCommands(root, ['typecheck', 'test'])
    return found.map(({ command, args }) => [command, ...args].join(' '))
  }
  try {
    // What a new package begins with is no test.
    expect(await commands({ test: 'echo "Error: no test specified" && exit 1', types: 'tsc' })).toEqual([
      'npm run types',
    ])
    // An empty lock file is enough, as only its presence is looked at.
    await writeFile(join(root, 'pnpm-lock.yaml'), '')
    expect(await commands({ test: 'vitest', lint: 'biome' })).toEqual(['pnpm run test'])
  } finally {
    await rm(root, { recursive: true })
  }
})
