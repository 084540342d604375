/*
 * Reads the root of a script into its imports, its statements and its exports. Each top-level node
 * is handled in order, and a declaration that is exported goes both into the body and, by name,
 * into the exports. Types from comments are added after the code. Decorators are renamed last,
 * because that step needs the whole body and all imports.
 */
import type { Export, Import, Pattern, SourceCode, Statement } from '../code'
import type { Syntax } from '../syntax'
import { expression, marksOf, statements } from './javascript-code'
import { typesDefinedIn } from './javascript-docs'
import { isDoc, stringOf } from './javascript-types'
import { docsOf } from './reading'

/** TypeScript, JavaScript and their JSX: one grammar includes the other. */
export function readJavaScript(root: Syntax): SourceCode {
  const imports: Import[] = []
  const exports: Export[] = []
  const body: Statement[] = []
  const docs = docsOf(root.children, isDoc)
  for (const node of root.children) {
    if (node.type === 'import_statement') {
      const own = importsOf(node)
      imports.push(...own)
      // `import './setup'` binds no name, which `importsOf` tells by an empty `local`; it stays in
      // the body as a load.
      body.push(
        ...own.flatMap(({ local, from }): Statement[] => (local ? [] : [{ is: 'load', from: [from] }])),
      )
    } else if (node.type === 'export_statement') {
      const inner = statements(node.get('declaration'), docs.get(node), marksOf(node))
      // Changes the statements in place, before the same objects go into the body.
      for (const one of inner) markExported(one)
      body.push(...inner)
      exports.push(...exportsOf(node, inner))
    } else body.push(...statements(node, docs.get(node)))
  }
  body.push(...typesDefinedIn(root).map((code): Statement => ({ is: 'type', code })))
  renameMarks(body, imports)
  return { space: '', imports, body, exports }
}

/** `import { Post as PostMethod }`: decorators are known by the names that their package gives them. */
function renameMarks(body: readonly Statement[], imports: readonly Import[]): void {
  // Maps the local name to the imported one. Namespace and default imports are left out, since `*`
  // and `default` are no names for a decorator.
  const renamed = new Map(
    imports.flatMap(({ local, imported }) =>
      local === imported || /^(?:\*|default)$/.test(imported) ? [] : [[local, imported] as const],
    ),
  )
  if (renamed.size === 0) return
  for (const one of body) {
    if (one.is !== 'type') continue
    const { code } = one
    // Decorators may stand on the class, its fields, its methods and the parameters of these, so
    // all four are gathered.
    const parts = [code, ...code.fields, ...code.methods.flatMap((method) => [method, ...method.parameters])]
    for (const mark of parts.flatMap(({ marks }) => marks)) mark.name = renamed.get(mark.name) ?? mark.name
  }
}

function importsOf(node: Syntax): Import[] {
  // In `import fs = require('fs')` the source lies within the require clause and not on the
  // statement.
  const from = stringOf(node.get('source') ?? node.first('import_require_clause')?.get('source'))
  const { line } = node
  const required = node.first('import_require_clause')?.first('identifier')
  if (required) return [{ local: required.text, imported: '*', from, line }]
  const clause = node.first('import_clause')
  if (!clause) return [{ local: '', imported: '', from, line }]
  // One statement may bind several names: `import a, { b as c } from 'd'` gives `a` for `default`
  // and `c` for `b`.
  return clause.children.flatMap((part): Import[] => {
    if (part.type === 'identifier') return [{ local: part.text, imported: 'default', from, line }]
    if (part.type === 'namespace_import') {
      return [{ local: part.first('identifier')?.text ?? '', imported: '*', from, line }]
    }
    return part.every('import_specifier').map((one) => {
      const imported = one.get('name')?.text ?? ''
      return { local: one.get('alias')?.text ?? imported, imported, from, line }
    })
  })
}

function markExported(statement: Statement) {
  if (statement.is === 'function' || statement.is === 'type') statement.code.exported = true
}

function exportsOf(node: Syntax, inner: Statement[]): Export[] {
  const source = node.get('source')
  const from = source && stringOf(source)
  // Decorators before `export` belong to the node's text, so the test for `default` starts behind
  // the last of them.
  const start = node.every('decorator').at(-1)?.end ?? node.start
  const standard = /^\s*export\s+default\b/.test(node.text.slice(start - node.start))
  const value = node.get('value')
  if (value) return [{ as: 'default', value: expression(value) }]
  const clause = node.first('export_clause')
  if (clause) {
    // In `export { a as b } from './c'` the name `a` is one of that module; without `from` it is a
    // name of this source.
    return clause.every('export_specifier').map((one) => {
      const name = one.get('name')?.text ?? ''
      const alias = one.get('alias')
      return {
        as: alias?.type === 'string' ? stringOf(alias) : (alias?.text ?? name),
        value: { is: 'name', name },
        ...(from && { from }),
      }
    })
  }
  const space = node.first('namespace_export')
  // `export * as 'users/list' from './users/list'`
  const given = space?.first('identifier', 'string')
  // `export * from` keeps the star, while `export * as list from` is known by the given name.
  if (from) return [{ as: given ? (given.type === 'string' ? stringOf(given) : given.text) : '*', from }]
  // `export = app`
  const only = node.first('identifier', 'call_expression', 'new_expression', 'object')
  // Given under both names, so that a default import finds it as well as `import app =
  // require(…)`, which `importsOf` records as `*`.
  if (only && inner.length === 0) return ['default', '*'].map((as) => ({ as, value: expression(only) }))
  // What is left are declarations: `export const a = 1, b = 2` gives two exports, and `export
  // default function run` gives `default` with the value `run`.
  return inner.flatMap(namesOf).map((name): Export => {
    return { as: standard ? 'default' : name, value: { is: 'name', name } }
  })
}

const namesOf = (statement: Statement): string[] =>
  statement.is === 'let'
    ? namesIn(statement.to)
    : statement.is === 'function' || statement.is === 'type'
      ? [statement.code.name]
      : []

const namesIn = (pattern: Pattern): string[] => {
  if (typeof pattern === 'string') return [pattern]
  // Holes as in `[a, , b]` have no item and give no name.
  if ('items' in pattern) return pattern.items.flatMap((item) => (item ? namesIn(item) : []))
  return [...pattern.fields.flatMap(({ to }) => namesIn(to)), ...(pattern.rest ? [pattern.rest] : [])]
}
