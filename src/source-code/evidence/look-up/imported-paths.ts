import { folderOf, resolved } from '../../program/links/paths'

const wordsOf = (path: string) =>
  path.split(/[^\w-]+/).filter((word) => word && word !== 'index' && word !== 'mod')

/**
 * How surely an import leads to a file, from 0 to 1, whatever the language: `../models/user`, `shop.models.User`,
 * `crate::models::user`, `github.com/shop/internal/models`. What it names may only pass on what stands in a file below.
 */
export function leadsTo(specifier: string, importer: string, path: string): number {
  const isRelative = /^\.{1,2}(?:\/|$)/.test(specifier)
  const wanted = wordsOf(isRelative ? resolved(folderOf(importer), specifier) : specifier)
  const own = wordsOf(path.replace(/\.\w+$/, ''))
  // What stands before is the name of a package, or of a folder that others are looked for in.
  for (let count = wanted.length; count > 0; count--) {
    const end = wanted.slice(-count)
    const at = own.findIndex((_, from) => end.every((word, next) => own[from + next] === word))
    if (at < 0) continue
    const isWhole = at + count === own.length
    return (count / wanted.length) * (isWhole ? 1 : 0.7)
  }
  return 0
}
