/*
 * Checks on real files that a change since the last reading is noticed, and on bare bytes that a
 * byte-order mark survives an edit.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { encode, readDiskText, stillStands } from './disk-text'

test('a file still stands as it was read while nobody has written, deleted or made it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-text-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'a.yaml')
  const missing = await readDiskText(path)
  // A missing file counts as unchanged while it is still missing.
  expect(stillStands(path, missing)).toBe(true)
  writeFileSync(path, 'mine')
  const mine = await readDiskText(path)
  expect([stillStands(path, missing), stillStands(path, mine)]).toEqual([false, true])
  // No longer and no shorter.
  writeFileSync(path, 'your')
  // The length is the same as before, so only comparing the bytes shows the change.
  expect(stillStands(path, mine)).toBe(false)
  rmSync(path)
  expect(stillStands(path, mine)).toBe(false)
  mkdirSync(path)
  // A folder can't be read, which is something else than missing.
  expect(stillStands(path, missing)).toBe(false)
})

test('a file keeps its byte-order mark, and never gets a second one', () => {
  const marked = Buffer.from('\ufeffa: 1')
  expect(String(encode('a: 2', marked))).toBe('\ufeffa: 2')
  // The text brings its own mark here, so none is added.
  expect(String(encode('\ufeffa: 2', marked))).toBe('\ufeffa: 2')
  expect(String(encode('a: 2', Buffer.from('a: 1')))).toBe('a: 2')
})
