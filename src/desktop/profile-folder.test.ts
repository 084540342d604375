/*
 * Follows one browser profile through its choice of folder: with nothing kept yet both places are
 * offered, the usual one first, and once the visible one exists it is the only one.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hostForTests } from '../host/test/host-for-tests'
import { isClaimed, profileFolders } from './profile-folder'

test.skipIf(process.platform === 'win32')('a browser stays with the profile that it could use', () => {
  const { folder: home } = hostForTests()
  vi.stubEnv('HOME', home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const [usual, visible] = profileFolders('/data') as [string, string]
  expect(usual).toBe('/data/window')
  expect(visible.startsWith(join(home, 'Korrindal'))).toBe(true)
  expect(profileFolders('/other')[1], 'of another data folder').not.toBe(visible)

  mkdirSync(visible, { recursive: true })
  expect(isClaimed(visible, Date.now())).toBe(false)
  const claim = join(visible, 'SingletonLock')
  // The target doesn't exist on purpose: the claim counts by the link's own time. Seen from a
  // start 60 seconds later, it is too old.
  symlinkSync('nowhere-1', claim)
  expect(isClaimed(visible, Date.now())).toBe(true)
  expect(isClaimed(visible, Date.now() + 60_000), 'left by one that crashed').toBe(false)
  rmSync(claim)
  expect(profileFolders('/data'), 'what it has kept there').toEqual([visible])
})
