/*
 * Keeps three files at once through the channel while leftovers of an earlier run are being
 * removed, then shuts the host down and expects the folder to be gone.
 */
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { serveKeptFiles } from './serve-kept-files'
import { hostForTests } from './test/host-for-tests'

test('a file from another machine stays until the host ends, and none of an earlier run', async () => {
  const { host, ask, folder } = hostForTests()
  const kept = join(folder, 'chosen-files')
  const old = join(kept, 'old')
  mkdirSync(old, { recursive: true })
  // Removing this many files takes a while, so a keep that did not wait for it could lose its own
  // file.
  for (let number = 0; number < 200; number++) writeFileSync(join(old, `${number}`), 'of a crash')
  serveKeptFiles(host)
  const data = Buffer.from('photo').toString('base64')
  const names = ['a.png', 'a.png', '../../settings.json']
  const answers = await Promise.all(names.map((name) => ask('shell:keep-file', { name, data })))
  const paths = answers.map(({ path }) => path!)
  expect(paths.map((path) => [basename(path), readFileSync(path, 'utf8')])).toEqual([
    ['a.png', 'photo'],
    ['a.png', 'photo'],
    ['.._.._settings.json', 'photo'],
  ])
  // The mask 0o077 picks the rights of group and others: 0o600 & 0o077 is 0.
  expect([statSync(paths[0]!).mode & 0o077, existsSync(old)], 'nobody else reads it').toEqual([0, false])
  await host.shutdown()
  expect(existsSync(kept)).toBe(false)
})
