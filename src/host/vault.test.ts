import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

// Whose key store it is would decide what the files hold.
beforeEach(() => void vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', ''))
afterEach(() => void vi.unstubAllEnvs())

test('a key file that was cut short comes back from its copy; without one nothing is sealed anew', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-key-'))
  const [file, copy] = ['key.json', 'key-copy.json'].map((name) => join(folder, name)) as [string, string]
  const open = async () => {
    vi.resetModules()
    return (await import('./vault')).openVault(folder)
  }
  try {
    const sealed = (await open()).seal('mine')
    const key = readFileSync(file, 'utf8')
    for (const damaged of [file, copy]) {
      writeFileSync(damaged, key.slice(0, 20))
      expect((await open()).unseal(sealed)).toBe('mine')
      expect([file, copy].map((path) => readFileSync(path, 'utf8'))).toEqual([key, key])
    }
    // As an earlier version left it.
    rmSync(copy)
    expect((await open()).unseal(sealed)).toBe('mine')

    for (const path of [file, copy]) writeFileSync(path, '')
    await expect(open()).rejects.toThrow(`${file} is damaged`)
    writeFileSync(file, key)
    expect((await open()).unseal(sealed)).toBe('mine')
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
})
