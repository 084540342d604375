import { randomUUID } from 'node:crypto'
import {
  closeSync,
  constants,
  fsyncSync,
  ftruncateSync,
  openSync,
  readFileSync,
  writeFileSync,
} from 'node:fs'
import { access, mkdir, readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../base/error-text'
import { writeWhole } from './write-whole'

/** A single file that a container shares is busy, or lies in a folder that can't be written. */
const noReplacing = ['EACCES', 'EPERM', 'EBUSY', 'EROFS']

const copiesIn = (home: string) => join(home, 'interrupted')

/**
 * Writes a file that others may share. Where it can't be replaced, since it would change hands or its folder takes no
 * other file, it is written in place; what it was and is to be lies in the data folder meanwhile, so that a crash or a
 * power cut can be undone.
 */
export async function writeUserFile(
  home: string,
  path: string,
  data: Uint8Array,
  mayReplace = () => true,
): Promise<boolean> {
  try {
    return await writeWhole(path, data, { mode: 0o666, mayReplace })
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    const isWritable = await access(path, constants.W_OK).then(
      () => true,
      () => false,
    )
    if (!isWritable || !noReplacing.includes(code)) throw error
    return writeInPlace(home, path, data, mayReplace)
  }
}

async function writeInPlace(home: string, path: string, after: Uint8Array, mayWrite: () => boolean) {
  const before = await readFile(path)
  const copy = join(copiesIn(home), randomUUID())
  await mkdir(copiesIn(home), { recursive: true })
  await writeWhole(
    copy,
    Buffer.concat([Buffer.from(`${JSON.stringify([path, before.length])}\n`), before, after]),
  )
  const isWritten = mayWrite()
  try {
    if (isWritten) overwrite(path, after)
  } catch (error) {
    // Should this fail too, the copy waits for the next start.
    overwrite(path, before)
    await rm(copy)
    throw error
  }
  await rm(copy)
  return isWritten
}

/** Gives back their old content to files that a crash left half-written. */
export async function undoInterruptedWrites(home: string): Promise<void> {
  for (const name of await readdir(copiesIn(home)).catch(() => [])) {
    const copy = join(copiesIn(home), name)
    try {
      const record = await readFile(copy)
      const start = record.indexOf('\n') + 1
      const [path, length] = JSON.parse(record.toString('utf8', 0, start)) as [string, number]
      const before = record.subarray(start, start + length)
      const after = record.subarray(start + length)
      const content = readFileSync(path)
      if (!content.equals(after) && isBetween(content, before, after)) overwrite(path, before)
      await rm(copy)
    } catch (error) {
      console.error(`[documents] ${copy} is the copy of a file that could not be restored:`, errorText(error))
    }
  }
}

/** Writes over the old bytes: a full disk has room for them at least. */
function overwrite(path: string, data: Uint8Array) {
  const file = openSync(path, 'r+')
  try {
    writeFileSync(file, data)
    ftruncateSync(file, data.length)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

/** Whether content is on its way from one state to the other. If not, somebody else has written it since. */
const isBetween = (content: Buffer, before: Buffer, after: Buffer) =>
  content.length <= Math.max(before.length, after.length) &&
  // Of a file that grows, a power cut may leave zeros.
  content.every((byte, index) => byte === before[index] || byte === after[index] || byte === 0)
