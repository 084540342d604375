import { readFileSync } from 'node:fs'
import { writeUserFile } from '../write-user-file'
import { ownPath } from './own-path'

/** Puts one text of a file in the place of another; refuses when the file holds anything else by now. */
export async function replaceText(
  home: string,
  root: string,
  { path, from, to }: { path: string; from: string; to: string },
): Promise<void> {
  const file = await ownPath(root, path)
  const expected = Buffer.from(from)
  const isExpected = () => {
    try {
      return readFileSync(file).equals(expected)
    } catch {
      return false
    }
  }
  if (!isExpected() || !(await writeUserFile(home, file, Buffer.from(to), isExpected))) {
    throw new Error(`${path} has changed since this repair was made for it. Nothing was written.`)
  }
}
