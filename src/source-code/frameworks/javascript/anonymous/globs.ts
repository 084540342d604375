/*
 * Tells whether a path fits one of a list of globs, by turning each glob into an anchored regular
 * expression. A single glob counts as a list of one. The answer stays unknown if the path is
 * missing or if the text of the path or of one glob can't be read.
 */
import { fitting } from '../../../program/fitting-pattern'
import { isMissing, plain, type Thing, textIn, unknown } from '../../../sign-in/anonymous/things'

// `micromatch.isMatch(path, ['/api/health', '/auth/**'])`: middleware may list the addresses that it lets pass.

const parts = /\*\*\/?|[*?{},]|[.+^$()|[\]\\]/g

/** The regular expression that means the same. */
function sourceOf(glob: string): string {
  let depth = 0
  return glob.replace(parts, (one) => {
    if (one.startsWith('**')) return '.*'
    if (one === '{') depth++
    if (one === '}') depth--
    const meant: Record<string, string> = { '*': '[^/]*', '?': '[^/]', '{': '(?:', '}': ')' }
    if (one === ',') return depth > 0 ? '|' : one
    return meant[one] ?? `\\${one}`
  })
}

export const matchesGlobs = /^(?:micromatch|picomatch|minimatch)(?:\.(?:isMatch|any|minimatch|default))*$/

export function fitsGlob(path: Thing | undefined, globs: Thing | undefined): Thing {
  const said = textIn(path)
  const all = (globs?.is === 'list' ? globs.items : [globs]).map(textIn)
  if (said === undefined || isMissing(path) || all.includes(undefined)) return unknown
  return plain(all.some((one) => fitting(`^(?:${sourceOf(one!)})$`)?.(said)))
}
