import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readIfThere } from './read-if-there'

test('only a file that is not there counts as none, and never one that can’t be read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-read-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'own.json')
  expect(await readIfThere(path)).toBeNull()
  writeFileSync(path, '')
  expect(await readIfThere(path)).toBe('')
  await expect(readIfThere(folder)).rejects.toThrow('EISDIR')
})
