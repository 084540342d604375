import { statSync } from 'node:fs'
import { join } from 'node:path'
import { folderOf, foldersAbove, joined, within } from '../program/links/paths'
import { isTestFile } from '../test-files'

const imports = /(?:\bfrom|\brequire\(|\bimport\(?)\s*['"]((?:\.{1,2}|[@~]?[\w-]*)\/[^'"\n]+)['"]/g
const endings = ['', '.ts', '.js', '.mts', '.mjs', '.tsx', '/index.ts', '/index.js']
/** What tools make has such names, and so have parts of some programs. */
const isOfTools = /(?:^|\/)(?:build|out|bin|obj)\//

/** `from clinic.blood_test import Results`, `from clinic.views import blood_test`, `from clinic.test.urls import add_urls` */
const pythonImports =
  /^[ \t]*(?:from|import)[ \t]+(\.*)([\w.]*)(?:[ \t]+import[ \t]+(\([\w\s,]*|[\w \t,]*))?/gm
const soundsTried = /(?:^|\.)(?:test_\w+|\w+_test)$|(?:^|\.)test\./

/**
 * The files that another one imports though they look like those of tests or of tools, or `.gitignore` has a rule that
 * fits them: what the program imports belongs to it.
 */
export function importedBeside(
  root: string,
  path: string,
  text: string,
  has: (path: string) => boolean,
): string[] {
  if (path.endsWith('.py')) return pythonBeside(root, path, text, has)
  if (isTestFile(path)) return []
  const found = Array.from(text.matchAll(imports)).flatMap(([, name = '']) =>
    name.startsWith('.') ? joined(folderOf(path), name) : isTestFile(`${name}/`) ? byAlias(path, name) : [],
  )
  return found.flatMap((name) => {
    if (name === undefined) return []
    const made = name.replace(/\.([cm]?)jsx?$/, '.$1ts')
    const tries = [...new Set([made, name])].flatMap((one) => endings.map((ending) => one + ending))
    if (tries.some(has)) return []
    // Among files that git ignores, only TypeScript is surely written by hand.
    const wanted = isOfTools.test(`${name}/`) || isTestFile(`${name}/`) ? /\.[cm]?[jt]sx?$/ : /\.[cm]?tsx?$/
    const own = tries.find((one) => wanted.test(one) && !/\.d\.[cm]?ts$/.test(one) && isFile(root, one))
    // What was made of sources stands beside them.
    const isMade =
      own !== undefined &&
      /\.[cm]?js$/.test(own) &&
      isOfTools.test(own) &&
      has(own.replace(isOfTools, '/src/'))
    return own === undefined || isMade ? [] : [own]
  })
}

/** `@shop/src/test-helpers/reset`, `src/test-helpers/reset`: the name of a folder above may be another one. */
const byAlias = (path: string, name: string): string[] =>
  [...foldersAbove(path)].flatMap((folder) => [
    within(folder, name),
    within(folder, name.slice(name.indexOf('/') + 1)),
  ])

function pythonBeside(root: string, path: string, text: string, has: (path: string) => boolean): string[] {
  const found = new Set<string>()
  for (const [, dots = '', from = '', names = ''] of text.matchAll(pythonImports)) {
    const folders = dots ? [joined(folderOf(path), '../'.repeat(dots.length - 1))] : [...foldersAbove(path)]
    for (const name of [from, ...names.split(/[(\s,]+/).map((one) => (from ? `${from}.${one}` : one))]) {
      if (!soundsTried.test(name)) continue
      const files = folders.flatMap((one) =>
        one === undefined ? [] : within(one, `${name.replaceAll('.', '/')}.py`),
      )
      const own = files.find((one) => isFile(root, one))
      if (own && !has(own)) found.add(own)
    }
  }
  return [...found]
}

/** An import may resolve to a path below a file, or to a folder that we may not read. */
function isFile(root: string, path: string): boolean {
  try {
    return statSync(join(root, path)).isFile()
  } catch {
    return false
  }
}
