/*
 * Takes one folder through claimFolder's whole life: a claim, a second one that hears the owner, a
 * crash that leaves the socket behind, and four claims at once over what is left. Each step needs
 * the state that the one before it made.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { claimFolder } from './one-owner.mjs'

/**
 * SIGKILL gives the process no chance to close its server, so the socket file stays with nobody
 * listening.
 */
const crash = `require('net').createServer().listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`

// The second name alone has 161 characters, past the 90 bytes up to which socketPath uses the
// plain path.
test.each([
  ['a folder', 'data'],
  ['one with a long path', join('x'.repeat(80), 'y'.repeat(80))],
])('after a crash, %s has one owner, however many start at once', async (_, name) => {
  const home = mkdtempSync(join(tmpdir(), 'korrindal-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  const folder = join(home, name)
  const start = () => claimFolder(folder, async () => 'running')

  const first = await start()
  expect(existsSync(join(folder, 'instance.sock'))).toBe(true)
  expect(await start()).toEqual({ first: false, said: 'running' })
  if (first.first) first.release()
  // Binding the bare name from inside the folder keeps even the long case within the length limit
  // of socket paths.
  spawnSync(process.execPath, ['-e', crash, 'instance.sock'], { cwd: folder })
  expect(existsSync(join(folder, 'instance.sock'))).toBe(true)

  const starts = await Promise.all([start(), start(), start(), start()])
  expect(starts.filter((instance) => instance.first)).toHaveLength(1)
  for (const instance of starts) if (instance.first) instance.release()
})
