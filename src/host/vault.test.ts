/*
 * Checks that a vault never replaces a key that it can't get at, since a new one would open
 * nothing sealed before. The first test damages the two key files; the second puts a fake key
 * store behind the vault and locks, empties and fills it. Modules are reset between openings,
 * because `vault` remembers each folder's open vault.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

// Whose key store it is would decide what the files hold.
beforeEach(() => void vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', ''))
afterEach(() => void vi.unstubAllEnvs())

test('a key file that was cut short comes back from its copy; without one nothing is sealed anew', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-key-'))
  const [file, copy] = ['key.json', 'key-copy.json'].map((name) => join(folder, name)) as [string, string]
  // A fresh import starts with no vault remembered, so the key files are read again.
  const open = async () => {
    vi.resetModules()
    return (await import('./vault')).openVault(folder)
  }
  try {
    const { seal } = await open()
    const sealed = seal('mine')
    // Each call draws a new nonce, so equal texts give different results.
    expect(seal('mine'), 'nobody sees that two secrets are the same').not.toBe(sealed)
    expect(
      [file, copy].map((path) => statSync(path).mode & 0o077),
      'nobody else reads it',
    ).toEqual([0, 0])
    const key = readFileSync(file, 'utf8')
    for (const damaged of [file, copy]) {
      // Twenty characters are no complete JSON, so the key comes from the other file, and opening
      // writes both anew.
      writeFileSync(damaged, key.slice(0, 20))
      expect((await open()).unseal(sealed)).toBe('mine')
      expect([file, copy].map((path) => readFileSync(path, 'utf8'))).toEqual([key, key])
    }
    // As an earlier version left it.
    rmSync(copy)
    expect((await open()).unseal(sealed)).toBe('mine')

    // Empty files are not missing ones: a key was here once, so opening fails instead of making
    // another.
    for (const path of [file, copy]) writeFileSync(path, '')
    await expect(open()).rejects.toThrow(`${file} is damaged`)
    writeFileSync(file, key)
    expect((await open()).unseal(sealed)).toBe('mine')
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})

test('a key store that is locked, or has lost the key, is no new one; unlocked it opens what was sealed', async () => {
  // On Linux the vault tries the key store only when this address is set.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:here')
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-key-'))
  const store = { key: null as string | null, isLocked: false, isFull: false }
  class AsyncEntry {
    async setPassword(key: string) {
      // The system asks its user first.
      await new Promise((done) => setTimeout(done, 5))
      // A full store drops the key without an error, so only reading it back reveals the loss.
      if (!store.isFull) store.key = key
    }
    async getPassword() {
      if (store.isLocked) throw new Error('It is locked.')
      return store.key
    }
  }
  vi.doMock('@napi-rs/keyring', () => ({ AsyncEntry }))
  try {
    vi.resetModules()
    const sealed = (await (await import('./vault')).openVault(folder)).seal('mine')
    expect(readFileSync(join(folder, 'key.json'), 'utf8')).not.toContain(store.key)
    vi.resetModules()
    const { openVault } = await import('./vault')
    store.isLocked = true
    await expect(openVault(folder)).rejects.toThrow('It is locked.')
    const { key } = store
    Object.assign(store, { isLocked: false, key: null })
    await expect(openVault(folder)).rejects.toThrow("has lost Korrindal's key")
    store.key = key
    // The same module succeeds after two failures, because a vault that failed to open is not
    // remembered.
    const vault = await openVault(folder)
    expect([vault.unseal(sealed), vault.isInKeyStore]).toEqual(['mine', true])

    store.isFull = true
    // A new folder needs a new key. The store still returns the old one, the comparison fails, and
    // the key goes into a file.
    const unkept = await openVault(mkdtempSync(join(folder, 'other-')))
    expect(unkept.isInKeyStore, 'a key that the store has not kept lies in a file').toBe(false)
  } finally {
    vi.doUnmock('@napi-rs/keyring')
    rmSync(folder, { recursive: true, force: true })
  }
})
