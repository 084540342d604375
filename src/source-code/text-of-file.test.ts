import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { textOfFile } from './text-of-file'

test('a file is read as it was written, also by editors that take two bytes for each letter', () => {
  const path = join(mkdtempSync(join(tmpdir(), 'texts-')), 'Car.cs')
  const wide = Buffer.from('\uFEFFclass Käfer;', 'utf16le')
  for (const bytes of [wide, Buffer.from(wide).swap16(), Buffer.from('\uFEFFclass Käfer;')]) {
    writeFileSync(path, bytes)
    expect(textOfFile(path)).toBe('\uFEFFclass Käfer;')
  }
  writeFileSync(path, '')
  expect(textOfFile(path)).toBe('')
})
