import { type Import, named, type Type } from '../code'
import type { Syntax } from '../syntax'

// The types, names and imports of PHP.

/** `$user` and `user` are told apart by where they stand. */
export const bare = (node: Syntax | undefined) => (node?.text ?? '').replace(/^\$/, '')

export function importsOf(node: Syntax): Import[] {
  const group = node.get('body')
  const prefix = group ? `${node.first('namespace_name')?.text ?? ''}\\` : ''
  return (group ?? node).every('namespace_use_clause').map((one) => {
    const path = `${prefix}${one.children.find((part) => /name$/.test(part.type) && part.field !== 'alias')?.text ?? ''}`
    const cut = path.lastIndexOf('\\')
    const imported = path.slice(cut + 1)
    return {
      local: one.get('alias')?.text ?? imported,
      imported,
      from: path.slice(0, Math.max(cut, 0)).replace(/^\\/, ''),
      line: one.line,
    }
  })
}

/** `OA\\Delete` only describes an operation, and `Rest\\Delete` makes one. */
export const markName = (name: string) => (name.startsWith('OA\\') ? name : name.split('\\').at(-1)!)

/** `int|Optional $price`: a package has this word for what a request may lack. */
export const isLeftOut = (name: string) => /(?:^|\|\s*|\\)Optional(?=$|\s*\|)/.test(name)

export function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'optional_type':
      return { is: 'nullable', of: type(node.children[0]) }
    case 'union_type': {
      const parts = node.children.filter(({ text }) => !isLeftOut(text)).map(type)
      const rest = parts.filter((one) => !(one.is === 'named' && one.name === 'null'))
      const either: Type = rest.length === 1 ? rest[0]! : { is: 'either', of: rest }
      return rest.length < parts.length ? { is: 'nullable', of: either } : either
    }
    default:
      return named(node.text)
  }
}
