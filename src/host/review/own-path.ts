import { lstat, realpath } from 'node:fs/promises'
import { dirname, join, relative, sep } from 'node:path'

/** The place of a project's file on the disk. Fails for one that leads out of the project, by its name or by a link. */
export async function ownPath(root: string, path: string): Promise<string> {
  const parts = String(path).split('/')
  const isPlain = parts.every((part) => part && part !== '.' && part !== '..' && !/[\\:\0]/.test(part))
  if (!isPlain || parts.some((part) => part.toLowerCase() === '.git')) {
    throw new Error(`${path} is no place for a file of this project.`)
  }
  const file = join(root, ...parts)
  // The nearest folder that is there decides: the others are made by us.
  let folder = dirname(file)
  while (!(await lstat(folder).catch(() => undefined))) folder = dirname(folder)
  const inside = relative(root, await realpath(folder))
  const isLink = (await lstat(file).catch(() => undefined))?.isSymbolicLink()
  if (isLink || inside === '..' || inside.startsWith(`..${sep}`)) {
    throw new Error(`${path} leads out of the project.`)
  }
  return file
}
