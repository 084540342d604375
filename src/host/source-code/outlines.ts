/*
 * Reads the files at the given paths below one root in turn and gathers their outlines by path,
 * after one preparation for all of them.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Outline } from './outline'
import { prepareFor, readOutline } from './read-source'

export async function readOutlines(root: string, paths: string[]): Promise<Record<string, Outline>> {
  await prepareFor(paths)
  const outlines: Record<string, Outline> = {}
  for (const path of paths) {
    // A file may go while others are read.
    const text = await readFile(join(root, path), 'utf8').catch(() => null)
    // An empty file still goes to the reader; only a failed read is passed over.
    const outline = text === null ? undefined : readOutline(path, text)
    if (outline) outlines[path] = outline
  }
  return outlines
}
