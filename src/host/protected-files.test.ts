import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fileErrorText } from './file-error-text'
import { writeUserFile } from './write-user-file'

const nobody = 65534

test('a file that is protected from writing keeps its text, though its folder would take another', async () => {
  // For good, in this process alone: nothing is closed to the superuser.
  if (process.getuid?.() === 0) {
    process.chdir('/')
    process.setgroups!([])
    process.setgid!(nobody)
    process.setuid!(nobody)
  }
  const base = mkdtempSync(join(process.getuid?.() === nobody ? '/tmp' : tmpdir(), 'korrindal-protected-'))
  const [home, folder] = [join(base, 'home'), join(base, 'shared')]
  for (const place of [home, folder]) mkdirSync(place)
  const path = join(folder, 'api.yaml')
  writeFileSync(path, 'old')
  chmodSync(path, 0o444)
  try {
    const failure = await writeUserFile(home, path, Buffer.from('new')).catch(fileErrorText)
    expect(failure).toBe('You have no permission to write this file.')
    expect([readFileSync(path, 'utf8'), readdirSync(folder), readdirSync(home)]).toEqual([
      'old',
      ['api.yaml'],
      [],
    ])
    chmodSync(path, 0o644)
    expect(await writeUserFile(home, path, Buffer.from('new'))).toBe(true)
    expect(readFileSync(path, 'utf8')).toBe('new')
  } finally {
    rmSync(base, { recursive: true, force: true })
  }
})
