import { statSync } from 'node:fs'
import { join } from 'node:path'
import { folderOf, joined } from '../program/links/paths'
import { isTestFile } from '../test-files'

const imports = /(?:\bfrom|\brequire\(|\bimport\(?)\s*['"](\.{1,2}\/[^'"\n]+)['"]/g
const endings = ['', '.ts', '.js', '.mts', '.mjs', '.tsx', '/index.ts', '/index.js']
/** What tools make has such names, and so have parts of some programs. */
const isOfTools = /(?:^|\/)(?:build|out|bin|obj)\//

/**
 * The files that a script imports though their folders look like those of tests or of tools: whoever is imported by the
 * program belongs to it.
 */
export function importedBeside(
  root: string,
  path: string,
  text: string,
  has: (path: string) => boolean,
): string[] {
  if (isTestFile(path)) return []
  const found = Array.from(text.matchAll(imports), ([, name]) => joined(folderOf(path), name!))
  return found.flatMap((name) => {
    if (name === undefined || !(isOfTools.test(`${name}/`) || isTestFile(`${name}/`))) return []
    const made = name.replace(/\.([cm]?)jsx?$/, '.$1ts')
    const tries = [...new Set([made, name])].flatMap((one) => endings.map((ending) => one + ending))
    const own = tries.find(
      (one) => /\.[cm]?[jt]sx?$/.test(one) && !/\.d\.[cm]?ts$/.test(one) && isFile(root, one),
    )
    // What was made of sources stands beside them.
    const isMade =
      own !== undefined &&
      /\.[cm]?js$/.test(own) &&
      isOfTools.test(own) &&
      has(own.replace(isOfTools, '/src/'))
    return own === undefined || isMade || has(own) ? [] : [own]
  })
}

/** What a name may mean can lead below a file, or to where nobody may look. */
function isFile(root: string, path: string): boolean {
  try {
    return statSync(join(root, path)).isFile()
  } catch {
    return false
  }
}
