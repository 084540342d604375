/*
 * Checks where the data folder lies on each system by pretending to run there and setting the
 * environment variables that count.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { dataFolder } from './data-folder'

const { platform } = process
// The process outlives a single case, so the real platform is put back after each.
afterEach(() => void Object.defineProperty(process, 'platform', { value: platform }))

// Whoever looks elsewhere after an update finds nothing of what its user has made.
test.each([
  ['linux', {}, join(homedir(), '.local/share/korrindal')],
  ['linux', { XDG_DATA_HOME: '/data' }, '/data/korrindal'],
  ['darwin', { XDG_DATA_HOME: '/data' }, join(homedir(), 'Library/Application Support/Korrindal')],
  ['win32', { APPDATA: '/roaming' }, '/roaming/Korrindal'],
  ['win32', {}, join(homedir(), 'AppData/Roaming/Korrindal')],
  ['linux', { KORRINDAL_HOME: 'second' }, resolve('second')],
])('on %s with %j the data lies in %s', (system, given, folder) => {
  Object.defineProperty(process, 'platform', { value: system })
  // Names missing from the row are stubbed as undefined, so a variable set on the developer's
  // machine can't change the result.
  for (const name of ['KORRINDAL_HOME', 'XDG_DATA_HOME', 'APPDATA'])
    vi.stubEnv(name, (given as Record<string, string>)[name])
  expect(dataFolder()).toBe(folder)
  vi.unstubAllEnvs()
})
