import { createHash } from 'node:crypto'
import { constants, readFileSync } from 'node:fs'
import { access, readFile, stat } from 'node:fs/promises'
import { FileText, hasByteOrderMark, NoText } from '../file-text'

/** What stands on the disk under a path. */
export type DiskText =
  | { kind: 'text'; text: FileText; hash: string; bytes: Buffer }
  | { kind: 'missing'; error: string }
  | { kind: 'unreadable'; error: string }

/** Depends on the content alone: the same in every run, and after a change there and back. */
export const hashOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

const notAFile = 'This is not a file.'

export async function readDiskText(path: string): Promise<DiskText> {
  try {
    if (!(await stat(path)).isFile()) return { kind: 'unreadable', error: notAFile }
    const bytes = await readFile(path)
    return { kind: 'text', text: new FileText(bytes), hash: hashOf(bytes), bytes }
  } catch (error) {
    return explain(error)
  }
}

/** Why a file can't be read, as far as it shows without its text. */
export async function troubleWith(path: string): Promise<string | undefined> {
  try {
    await access(path, constants.R_OK)
    return (await stat(path)).isFile() ? undefined : notAFile
  } catch (error) {
    return explain(error).error
  }
}

/** The bytes of an edited text; a file that begins with a byte-order mark keeps it. */
export function encode(value: string, before?: Buffer): Buffer {
  return Buffer.from(hasByteOrderMark(before) && !value.startsWith('\ufeff') ? `\ufeff${value}` : value)
}

/** Blocks the program for the moment of reading, so that what follows in the same breath can rely on it. */
export function stillStands(path: string, before: DiskText): boolean {
  try {
    const bytes = readFileSync(path)
    return before.kind === 'text' && bytes.equals(before.bytes)
  } catch (error) {
    return before.kind === explain(error).kind
  }
}

function explain(error: unknown): Extract<DiskText, { error: string }> {
  if (error instanceof NoText) {
    return { kind: 'unreadable', error: 'This file is not valid UTF-8 text. It was left as it is.' }
  }
  const { code, message } = error as NodeJS.ErrnoException
  switch (code) {
    case 'ENOENT':
    case 'ENOTDIR':
      return { kind: 'missing', error: 'The file does not exist any more.' }
    case 'EACCES':
    case 'EPERM':
      return { kind: 'unreadable', error: 'You have no permission to read this file.' }
    default:
      return { kind: 'unreadable', error: `The file could not be read. ${message}` }
  }
}
