import type { Import } from './code'
import type { Syntax } from './syntax'

/** What a file defines, and what it uses from where: what a review looks at, and a reader jumps along. */
export interface Outline {
  /** As they are written, each once. */
  imports: string[]
  symbols: OutlineSymbol[]
  references: OutlineReference[]
  bindings: { local: string; imported: string; specifier: string }[]
  /** Parts of the file could not be read. */
  incomplete?: true
}

export interface OutlineSymbol {
  name: string
  /** Its first line. */
  signature: string
  line: number
  endLine: number
  exported?: true
}

export interface OutlineReference {
  /** With the member, where a whole module was imported: `users.find`. */
  name: string
  line: number
  endLine: number
  /** Characters of its line before it. */
  column: number
}

const defines =
  /^(?:function|generator_function|method|class|abstract_class|interface|enum|record|struct|type_alias|trait|property|constructor|local_function|decorated|variable|const|var|type)_(?:declaration|definition|item|declarator|spec|alias|statement|element)$|^(?:function|struct|enum|trait|const|static|type|mod|macro)_(?:item|definition)$|^type_alias$/
const isImport =
  /^(?:import|using|use|package|namespace_use|future_import)\w*_(?:statement|declaration|clause|directive)$/
const isName = /^(?:identifier|type_identifier|shorthand_property_identifier|constant|name)$/
const isMember =
  /^(?:member_expression|attribute|selector_expression|qualified_type|field_access|method_invocation|member_access_expression|member_call_expression|scoped_call_expression|class_constant_access_expression|scoped_identifier|scoped_type_identifier|nested_type_identifier|field_expression)$/
/** Definitions inside of these are local. */
const isBody = /^(?:statement_block|block|compound_statement|constructor_body)$/

export function outlineOf(root: Syntax, imports: readonly Import[], exports: ReadonlySet<string>): Outline {
  let incomplete = false as boolean
  const symbols: OutlineSymbol[] = []
  const references: OutlineReference[] = []
  const spaces = new Set(imports.filter(({ imported }) => imported === '*').map(({ local }) => local))

  const symbol = (node: Syntax, name: Syntax, isExported: boolean) => {
    const signature = node.text
      .split('\n', 1)[0]!
      .trim()
      .replace(/\s*\{$/, '')
    symbols.push({
      name: name.text,
      signature: signature.slice(0, 200),
      line: node.line,
      endLine: node.lastLine,
      ...(isExported && { exported: true }),
    })
  }
  const reference = (name: string, { line, column }: Syntax) =>
    references.push({ name, line, endLine: line, column })

  const walk = (node: Syntax, outside: boolean, isExported: boolean): void => {
    if (node.type === 'ERROR') incomplete = true
    if (isImport.test(node.type)) return
    if (node.children.length === 0) {
      if (isName.test(node.type)) reference(node.text, node)
      return
    }
    const name = defines.test(node.type) ? node.get('name') : undefined
    const shown = isExported || /^export/.test(node.type) || saysPublic(node) || exports.has(name?.text ?? '')
    if (name && outside && name.children.length === 0) symbol(node, name, shown)
    if (isMember.test(node.type)) {
      const [first, ...rest] = node.children
      const member = rest.find((part) => /identifier$|^name$/.test(part.type))
      if (!first) return
      if (first.children.length === 0 && isName.test(first.type)) {
        reference(member && spaces.has(first.text) ? `${first.text}.${member.text}` : first.text, first)
      } else walk(first, outside, false)
      // The arguments of a call stand in the same node in some languages.
      for (const part of rest) if (part.children.length > 0) walk(part, outside, false)
      return
    }
    const isLabel = /parameter|argument/.test(node.type)
    const isClass = /class/.test(node.type)
    for (const child of node.children) {
      if (child === name || child.field === 'key' || (isLabel && child.field === 'name')) continue
      // Only what a body holds directly is shown with it: a method of an exported class is not itself exported.
      const inside = outside && (isClass || !(isBody.test(child.type) || /arrow|lambda/.test(node.type)))
      walk(child, inside, shown && child.field !== 'body')
    }
  }
  walk(root, true, false)

  return {
    imports: [...new Set(imports.map(({ from }) => from))],
    symbols,
    references,
    bindings: imports
      .filter(({ local }) => local && local !== '*')
      .map(({ local, imported, from }) => ({ local, imported, specifier: from })),
    ...(incomplete && { incomplete: true as const }),
  }
}

const saysPublic = (node: Syntax) =>
  node.children.some(
    (part) => /^(?:visibility_modifier|modifiers?)$/.test(part.type) && /\b(?:public|pub)\b/.test(part.text),
  )
