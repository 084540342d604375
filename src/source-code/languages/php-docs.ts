import { type Argument, type Field, type Mark, named, type Type } from '../code'
import type { Syntax } from '../syntax'

// PHP has one type for all lists; what they hold stands in comments: `@var Book[]`, `@param list<string> $tags`.

/** The comment right above each node, with its tags. */
export function commentsAbove(nodes: readonly Syntax[]): Map<Syntax, string> {
  const found = new Map<Syntax, string>()
  let comment: Syntax | undefined
  for (const node of nodes) {
    if (node.type === 'comment') comment = node
    else {
      if (comment && node.line <= comment.lastLine + 1) found.set(node, comment.text)
      comment = undefined
    }
  }
  return found
}

/** A type that is more than `array`: what its comment says, if that says more. */
export function documented(
  type: Type | undefined,
  comment: string | undefined,
  tag: DocTag,
): Type | undefined {
  const isOpen =
    !type ||
    (type.is === 'named' &&
      /^(?:array|iterable|Collection|ArrayCollection|object|Authenticatable)$/.test(type.name))
  if (type?.is === 'nullable') {
    const inner = documented(type.of, comment, tag)
    return inner === type.of || !inner ? type : { is: 'nullable', of: inner }
  }
  if (!isOpen || !comment) return type
  const said = saidAfter(comment, tag)
  return (said && typeIn(said)) || type
}

const plainTypes: Record<string, string> = {
  string: 'string',
  integer: 'int',
  number: 'float',
  boolean: 'bool',
}

/** `#[OA\\Property(type: 'array', items: new OA\\Items(type: 'string'))] public array $tags` says what stands in the list. */
export function withItems(type: Type | undefined, marks: readonly Mark[]): Type | undefined {
  if (type?.is === 'nullable') return { is: 'nullable', of: withItems(type.of, marks) ?? type.of }
  if (type?.is !== 'named' || type.name !== 'array') return type
  const about = marks.find(({ name }) => name.endsWith('Property'))?.args
  const part = (args: readonly Argument[] | undefined, name: string) =>
    args?.find((one) => one.name === name)?.value
  const items = part(about, 'items')
  const given = items?.is === 'call' ? items.args : undefined
  const said = part(given, 'type')
  const plain = said?.is === 'text' ? plainTypes[said.value] : undefined
  if (plain) return { is: 'list', of: named(plain) }
  // `ref: new Model(type: Car::class)`, `ref: Car::class`
  const ref = part(given, 'ref')
  const model = ref?.is === 'call' ? part(ref.args, 'type') : ref
  return model?.is === 'type' ? { is: 'list', of: model.type } : type
}

/** `@property ?int $year`: what a class has without saying it in code. */
const property = /^[ \t/*]*@property(?:-read)?[ \t]+([^\n$]+?)[ \t]+\$(\w+)/gm

export const propertiesIn = (doc: string): Field[] =>
  Array.from(doc.matchAll(property), ([, said = '', name = '']): Field => {
    const type = typeIn(said.replace(/\s+/g, ''))
    return { name, ...(type && { type }), isTold: true, marks: [] }
  })

export type DocTag = '@var' | '@return' | `@param $${string}`

/** The type that a tag names; that of a parameter stands before its name: `@param list<string> $tags`. */
function saidAfter(comment: string, tag: DocTag): string | undefined {
  const [word = '', variable] = tag.split(' ')
  for (let at = comment.indexOf(word); at >= 0; at = comment.indexOf(word, at + 1)) {
    const start = at + word.length
    if (!/\s/.test(comment.charAt(start))) continue
    const [said, end] = untilBlank(comment, start)
    const isMeant = !variable || /^\s*(\$\w+)/.exec(comment.slice(end, end + 200))?.[1] === variable
    if (said && isMeant) return said
  }
  return undefined
}

/** The next word, and where it ends; types may have spaces within their brackets. */
function untilBlank(text: string, start: number): [word: string, end: number] {
  let [word, depth, at] = ['', 0, start]
  for (; at < text.length; at++) {
    const sign = text.charAt(at)
    // Longer ones go on after the star of the next line.
    if (/[\s*]/.test(sign)) {
      if (word && depth === 0) break
      continue
    }
    if (/[<{(]/.test(sign)) depth++
    if (/[>})]/.test(sign)) depth--
    word += sign
  }
  return [word, at]
}

function typeIn(text: string): Type | undefined {
  const parts = text.split('|').filter((part) => part !== 'null')
  const isNullable = parts.length < text.split('|').length || text.startsWith('?')
  const one = parts.length === 1 ? plainType(parts[0]!.replace(/^\?/, '')) : undefined
  return one && isNullable ? { is: 'nullable', of: one } : one
}

function plainType(text: string): Type | undefined {
  if (text.endsWith('[]')) return listOf(plainType(text.slice(0, -2)))
  const shape = /^(?:array|object)\{(.*)\}$/.exec(text)?.[1]
  if (shape !== undefined) return { is: 'object', fields: split(shape).flatMap(fieldIn) }
  const [, name, inner] = /^([\w\\]+)<(.*)>$/.exec(text) ?? []
  if (name && inner !== undefined) {
    const of = split(inner)
    const held = typeIn(of.at(-1) ?? '')
    if (!held) return undefined
    return of.length > 1 && of[0] === 'string' ? { is: 'map', of: held } : { is: 'list', of: held }
  }
  return /^[\w\\]+$/.test(text) && !/^(?:array|mixed|iterable|object)$/.test(text) ? named(text) : undefined
}

const listOf = (of: Type | undefined): Type | undefined => of && { is: 'list', of }

/** At commas that stand between no brackets. */
function split(text: string): string[] {
  const parts: string[] = ['']
  let depth = 0
  for (const sign of text) {
    if (/[<{(]/.test(sign)) depth++
    if (/[>})]/.test(sign)) depth--
    if (sign === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += sign
  }
  return parts.map((part) => part.trim()).filter(Boolean)
}

function fieldIn(text: string): Field[] {
  const [, name, optional, said = ''] = /^['"]?(\w+)['"]?(\?)?\s*:\s*(.*)$/.exec(text) ?? []
  const type = typeIn(said)
  return name ? [{ name, ...(type && { type }), ...(optional && { optional: true }), marks: [] }] : []
}
