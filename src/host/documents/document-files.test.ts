/*
 * Plays two races of DocumentFiles over real files in a temporary folder. Watching and waiting are
 * replaced by hooks that the tests work by hand, while the writer of files stays real except for
 * one interrupted call. A test announces a change itself, lets a hook act as the other program,
 * and then checks what was told or what stands on disk.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DiskChange } from '../../bridge/services/workspace'
import { writeUserFile } from '../write-user-file'
import { DocumentFiles } from './document-files'

vi.mock('../write-user-file', { spy: true })

/** By path, whom to tell that something has happened there. */
const watched = vi.hoisted(() => new Map<string, () => void>())
vi.mock('./watch-file', () => ({
  watchFile(path: string, tell: () => void) {
    watched.set(path, tell)
    return () => void watched.delete(path)
  },
}))
const pause = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('node:timers/promises', async (original) => ({ ...(await original<object>()), setTimeout: pause }))

test('another program is heard once it has written all, wherever the document has been saved meanwhile', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const [path, other] = [join(folder, 'here/pets.yaml'), join(folder, 'pets.yaml')]
  mkdirSync(join(folder, 'here'))
  writeFileSync(path, 'a: 1')
  const changes: DiskChange[] = []
  const files = new DocumentFiles(folder, (change) => changes.push(change))
  const { id } = (await files.open([path])).documents[0]!
  const hear = async () => {
    // Queues the look at the file on the document's turn; the load below queues behind it, so once
    // that is done the look is, too.
    watched.get(path)!()
    // Its turn comes after that.
    await files.load(id)
    return changes.map(({ value }) => value)
  }
  writeFileSync(path, '')
  // The first look finds the empty file, the second one 'a: 2': two states, so nothing is told. At
  // the next call 'a: 2' outlasts the pause and is news.
  pause.mockImplementationOnce(async () => writeFileSync(path, 'a: 2'))
  expect(await hear()).toEqual([])
  expect(await hear()).toEqual(['a: 2'])

  rmSync(join(folder, 'here'), { recursive: true })
  expect(await files.saveAs(id, 'a: 3', other)).toMatchObject({ success: true })
  // The watch on the old path must have ended, or the document would be heard twice.
  expect([...watched.keys()]).toEqual([other])
  await files.close()
})

test('a file that another program makes in the moment of a first save is not written over', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const path = join(folder, 'pets.yaml')
  const files = new DocumentFiles(folder, () => {})
  const { id } = await files.register()
  // Acts between the look that found no file and the write. The inner call reaches the real
  // writer, as the override holds for one call.
  vi.mocked(writeUserFile).mockImplementationOnce((...order) => {
    writeFileSync(path, 'theirs')
    return writeUserFile(...order)
  })
  expect(await files.saveAs(id, 'ours', path)).toMatchObject({ conflict: { value: 'theirs' } })
  expect(readFileSync(path, 'utf8')).toBe('theirs')
  await files.close()
})
