/*
 * Checks through the host's handlers that variables survive a restart unchanged, are unreadable on
 * the disk, and give an error instead of an empty answer once damaged.
 */
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostForTests } from '../test/host-for-tests'
import { serveVariables } from './serve-variables'

/**
 * Passing the folder of an earlier call acts as a restart on the same data.
 */
function start(folder?: string) {
  const { host, ask, folder: home } = hostForTests(folder)
  serveVariables(host)
  return { ask, home, file: join(home, 'variables.sealed') }
}

test('variables come back byte for byte and lie encrypted on the disk', async () => {
  const { ask, home, file } = start()
  expect(await ask('environment-storage:read')).toEqual({ success: true, value: null })
  const value = '{"state":{"variables":[{"name":"token","value":"s3cret ü"}]},"version":0}\r\n'
  expect(await ask('environment-storage:write', { value })).toEqual({ success: true })
  expect(await readFile(file, 'utf8')).not.toContain('s3cret')
  // No permission bit may be set for the group or for others.
  expect((await stat(file)).mode & 0o077).toBe(0)
  expect(await start(home).ask('environment-storage:read')).toEqual({ success: true, value })
})

test('what can not be decrypted is never taken for nothing', async () => {
  const { ask, file } = start()
  await ask('environment-storage:write', { value: 'mine' })
  // The length stays the same, so the text still decodes, but its authentication tag no longer
  // fits.
  await writeFile(file, `${(await readFile(file, 'utf8')).slice(0, -8)}AAAAAAA=`)
  expect(await ask('environment-storage:read')).toMatchObject({ success: false })
})
