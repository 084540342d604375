/*
 * Flattens the `use` declarations of Rust into single imports, each with its local name, its
 * original name and the path it comes from. `importsWithin` finds the declarations inside
 * functions and `impl` blocks and passes each to `importsOf`, which walks nested lists and carries
 * the path down.
 */
import type { Import } from '../code'
import type { Syntax } from '../syntax'

// What the files and functions of Rust `use`.

/** Functions may bring in names for themselves; those of the file go first. */
export const importsWithin = (nodes: readonly Syntax[]): Import[] =>
  nodes.flatMap((node) => {
    const body = /^(?:function|impl)_item$/.test(node.type) ? node.get('body') : undefined
    // The text is tested first, so that bodies without `use` are not searched node by node.
    const own = body?.type === 'block' && /\buse\s/.test(body.text) ? usesIn(body) : []
    return [
      ...own.flatMap((one) => importsOf(one.get('argument'), '', one.line)),
      ...(body?.type === 'declaration_list' ? importsWithin(body.children) : []),
    ].filter(({ local }) => local !== '*')
  })

/** `if is_locked { use web::auth::login; … }` */
const usesIn = ({ children }: Syntax): Syntax[] =>
  children.flatMap((one) => (one.type === 'use_declaration' ? [one] : usesIn(one)))

export function importsOf(node: Syntax | undefined, path: string, line: number): Import[] {
  if (!node) return []
  // Joins the outer path with the inner one: in `use a::{c::{d as e}}`, `a` and `c` give `a::c`,
  // and the import is `d` from there, known as `e`.
  const inside = (name: string | undefined) => (path && name ? `${path}::${name}` : (name ?? path))
  switch (node.type) {
    case 'scoped_use_list':
      return (node.get('list')?.children ?? []).flatMap((one) =>
        importsOf(one, inside(node.get('path')?.text), line),
      )
    case 'use_list':
      return node.children.flatMap((one) => importsOf(one, path, line))
    case 'use_wildcard':
      return [{ local: '*', imported: '*', from: inside(node.children[0]?.text), line }]
    case 'use_as_clause': {
      const [one] = importsOf(node.get('path'), path, line)
      return one ? [{ ...one, local: node.get('alias')?.text ?? one.local }] : []
    }
    case 'self': {
      // `use std::fmt::{self}` means the module itself, so path `std::fmt` is split into name
      // `fmt` from `std`.
      const parts = path.split('::')
      const name = parts.at(-1)!
      return [{ local: name, imported: name, from: parts.slice(0, -1).join('::'), line }]
    }
    case 'scoped_identifier': {
      const name = node.get('name')?.text ?? ''
      return [{ local: name, imported: name, from: inside(node.get('path')?.text), line }]
    }
    default:
      return [{ local: node.text, imported: node.text, from: path, line }]
  }
}
