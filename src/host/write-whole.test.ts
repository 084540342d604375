/*
 * Checks on real temporary folders that writeWhole replaces a file completely or leaves it alone,
 * that removeLeftDrafts clears old drafts and spares the rest, and that FileText cuts a text into
 * pieces without breaking a character. The first test is one chain: each step starts from the file
 * that the step before left, and the listing at its end covers them all.
 */
import {
  chownSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { chmod, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { FileText, NoText } from './file-text'
import { hostForTests } from './test/host-for-tests'
import { removeLeftDrafts, writeWhole } from './write-whole'

test('a file is written whole or stays as it was, with its rights, and nothing is left beside it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-whole-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'own.json')
  const now = () => [readFileSync(path, 'utf8'), (statSync(path).mode & 0o7777).toString(8)]
  expect(await writeWhole(path, 'one')).toBe(true)
  expect(now(), 'nobody else reads what is the user’s').toEqual(['one', '600'])
  await chmod(path, 0o640)
  // The mode asked for here counts for new files; this one exists and keeps its 640.
  expect(await writeWhole(path, Buffer.from('two'), { mode: 0o666 })).toBe(true)
  expect(now()).toEqual(['two', '640'])

  expect(await writeWhole(path, 'three', { mayReplace: () => false })).toBe(false)
  expect(now()).toEqual(['two', '640'])
  const refuse = () => {
    throw new Error('no')
  }
  // An error thrown by the question itself must also take the finished draft away.
  await expect(writeWhole(path, 'three', { mayReplace: refuse })).rejects.toThrow('no')
  await expect(writeWhole(join(folder, 'gone/x'), 'three')).rejects.toThrow('ENOENT')
  // A file can't be renamed over a folder, so this fails at the very last step, with the draft
  // already written.
  mkdirSync(join(folder, 'taken'))
  await expect(writeWhole(join(folder, 'taken'), 'three')).rejects.toThrow()

  await symlink(path, join(folder, 'link'))
  await writeWhole(join(folder, 'link'), 'by the link')
  expect([now()[0], lstatSync(join(folder, 'link')).isSymbolicLink()]).toEqual(['by the link', true])
  // No name ending in .tmp is left by the refused and failed writes above.
  expect(readdirSync(folder).sort()).toEqual(['link', 'own.json', 'taken'])
})

test.runIf(process.getuid?.() === 0)('a file of somebody else stays theirs', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-whole-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'theirs')
  await writeWhole(path, 'one')
  // Owner and group differ, so mixing them up would show.
  chownSync(path, 65534, 65533)
  await writeWhole(path, 'two')
  expect([statSync(path).uid, statSync(path).gid, readFileSync(path, 'utf8')]).toEqual([65534, 65533, 'two'])
})

test('the text of a file comes in pieces of whole characters, without its mark', () => {
  // The characters take 1, 2, 3 and 4 bytes in UTF-8. The mark in the middle belongs to the text
  // and must stay; a mark at the very beginning goes.
  const text = 'aü€😀\uFEFFb'.repeat(3)
  for (const mark of ['', '\uFEFF']) {
    // Four bytes is the least that can hold the emoji whole.
    for (let longest = 4; longest < 12; longest++) {
      const pieces = [...new FileText(Buffer.from(mark + text)).parts(longest)]
      expect(pieces.join('')).toBe(text)
      expect(Math.max(...pieces.map((piece) => Buffer.byteLength(piece)))).toBeLessThanOrEqual(longest)
    }
  }
  // In Latin-1 the é is a single byte, which is not valid UTF-8 at the end of a text.
  expect(() => new FileText(Buffer.from('Café', 'latin1'))).toThrow(NoText)
})

test('what was left half-written long ago goes, and nothing that somebody is just writing, or of another name', async () => {
  const { folder } = hostForTests()
  const path = join(folder, 'api.yaml')
  const left = [
    '.api.yaml.0123456789ab.tmp',
    '.api.yaml.ba9876543210.tmp',
    '.other.yaml.0123456789ab.tmp',
    '.api.yaml.mine.tmp',
  ]
  for (const name of ['api.yaml', ...left]) writeFileSync(join(folder, name), name)
  const before = new Date(Date.now() - 3_600_000)
  // All but the second are made an hour old, far beyond the minute that removeLeftDrafts waits.
  // The first goes; the second is too fresh, the third belongs to another file, and "mine" is not
  // twelve hex digits.
  for (const name of left.filter((_, index) => index !== 1)) utimesSync(join(folder, name), before, before)
  await removeLeftDrafts(path)
  expect(readdirSync(folder).sort()).toEqual(['api.yaml', ...left.slice(1)].sort())
})
