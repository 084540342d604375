import { realpathSync } from 'node:fs'
import { delimiter, join } from 'node:path'

/**
 * The Node.js that runs us, by the name that stays the same when it is updated: package managers keep each version in a
 * folder of its own, and lead to the newest from a folder on the PATH.
 */
export function nodeOnPath(own = process.execPath, path = process.env.PATH ?? ''): string {
  const name = process.platform === 'win32' ? 'node.exe' : 'node'
  const real = realOf(own)
  return (
    path
      .split(delimiter)
      .filter(Boolean)
      .map((folder) => join(folder, name))
      .find((candidate) => realOf(candidate) === real) ?? own
  )
}

function realOf(path: string): string | undefined {
  try {
    return realpathSync(path)
  } catch {
    return undefined
  }
}
