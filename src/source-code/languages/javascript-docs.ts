/*
 * Reads the types that JSDoc comments state and turns them into the same `Type` values that
 * TypeScript code gives. Tags with a type in braces are cut out first, and each type's text is
 * then parsed as a TypeScript alias, so the TypeScript grammar must be loaded even for plain
 * scripts. The exported functions apply this to the comment above a function, to typedefs anywhere
 * in a source, and to fields that a constructor fills. Types once read stay in a cache that all of
 * them share.
 */
import type { Field, Type, TypeCode } from '../code'
import { parse, type Syntax } from '../syntax'
import { aliasCode, type } from './javascript-types'
import { emptyType } from './reading'

// Scripts without types of their own often say them in comments: `@returns {Promise<User>}`.

/** These say nothing of what is in them. */
const saysNothing = /^(?:[oO]bject|Array|array|\*|[fF]unction|Promise|Map|Set)$/

/** The same without what says nothing. */
function telling(one: Type): Type {
  // A named type with arguments keeps its name, so `Promise<User>` stays as it is while a bare
  // `Promise` becomes unknown.
  switch (one.is) {
    case 'named':
      return one.of.length === 0 && saysNothing.test(one.name)
        ? { is: 'unknown' }
        : { ...one, of: one.of.map(telling) }
    case 'list':
    case 'map':
    case 'nullable':
      return { ...one, of: telling(one.of) }
    case 'either':
    case 'all':
    case 'tuple':
      return { ...one, of: one.of.map(telling) }
    case 'object':
      return {
        is: 'object',
        fields: one.fields.map((field) => (field.type ? { ...field, type: telling(field.type) } : field)),
      }
    default:
      return one
  }
}

/**
 * Keyed by the text as written. Whoever asks for the same text gets the same object, so changing a
 * returned type in place would change it for all.
 */
const known = new Map<string, Type | undefined>()

/** A type as comments write it, which is nearly as TypeScript does. */
function typeIn(written: string): Type | undefined {
  // Asks `has` first because undefined is a stored result too, for text that can't be read.
  if (known.has(written)) return known.get(written)
  // Rewrites what only comments write: stars that begin a line go, `Array.<string>` becomes
  // `Array<string>`, a final `=` is dropped, and `Object<string, number>` becomes a `Record`.
  const text = written
    .replace(/^\s*\*(?!\s*$)/gm, '')
    .replace(/\.</g, '<')
    .replace(/=\s*$/, '')
    .replace(/\bObject(?=<)/g, 'Record')
    .replace(/(import\([^()]*\)(?:\.\w+)*)\[\]/g, 'Array<$1>')
  // A second child means that the text was more than one type, so nothing is taken from it.
  const [declared, another] = parse('typescript', `type _ = ${text}`).children
  const found = another ? undefined : declared?.get('value')
  const made = found && telling(type(found))
  known.set(written, made)
  return made
}

interface Tag {
  name: string
  type: Type | undefined
  /** The name of a parameter or a property. */
  of: string
  /**
   * Written as `[name]` or as `{string=}`.
   */
  isOptional: boolean
}

const tags = /@(returns?|param|property|prop|type|typedef)\s*\{/g

/** Tags with a type between braces, which may hold others. */
function tagsIn(comment: string): Tag[] {
  return [...comment.matchAll(tags)].flatMap((match): Tag[] => {
    const start = match.index + match[0].length
    // The match has already passed the opening brace, so depth starts at 1. For `{{a: string}}` it
    // goes 1, 2, 1, 0, and `end` then stands just behind the last brace.
    let [end, depth] = [start, 1]
    while (end < comment.length && depth > 0) {
      const sign = comment[end++]
      if (sign === '{') depth++
      if (sign === '}') depth--
    }
    const [, optional, name = ''] = /^\s*(\[)?\s*([\w$.]*)/.exec(comment.slice(end, end + 200)) ?? []
    const written = comment.slice(start, end - 1)
    return [
      {
        name: match[1]!,
        type: typeIn(written),
        of: name,
        isOptional: optional !== undefined || written.endsWith('='),
      },
    ]
  })
}

/** What the comment above a function says of its parameters and of what it returns. */
export function toldOf(node: Syntax): { returns?: Type; parameters: ReadonlyMap<string, Type> } | undefined {
  const comment = node.commentAbove
  if (!comment?.includes('{')) return undefined
  const all = tagsIn(comment)
  const returns = all.find(({ name }) => name.startsWith('return'))?.type
  const parameters = new Map(
    all.flatMap(({ name, type, of }) => (name === 'param' && type ? [[of, type] as const] : [])),
  )
  return { ...(returns && { returns }), parameters }
}

const comments = /\/\*\*(?:(?!\*\/)[\s\S])*\*\//g

/** `@typedef {Object} Memory`, with its properties below */
export function typesDefinedIn(root: Syntax): TypeCode[] {
  if (!root.text.includes('@typedef')) return []
  const all = (root.text.match(comments) ?? []).flatMap((one) => one.split(/(?=@typedef)/))
  return all.flatMap((comment): TypeCode[] => {
    const [defined, ...rest] = comment.startsWith('@typedef') ? tagsIn(comment) : []
    const name = defined?.name === 'typedef' ? defined.of : /@typedef\s+(\w+)/.exec(comment)?.[1]
    if (!name || !defined) return []
    const parts = defined.name === 'typedef' ? rest : [defined, ...rest]
    const fields = parts.flatMap((part): Field[] =>
      /^prop/.test(part.name) && /^\w+$/.test(part.of)
        ? [
            {
              name: part.of,
              ...(part.type && { type: part.type }),
              ...(part.isOptional && { optional: true }),
              marks: [],
            },
          ]
        : [],
    )
    const code = { ...emptyType(root, 'interface', name), exported: true }
    if (fields.length > 0) return [{ ...code, fields }]
    return defined.type && defined.type.is !== 'unknown'
      ? [aliasCode({ ...code, sort: 'alias' }, defined.type)]
      : []
  })
}

const filled = /(\/\*\*(?:(?!\*\/)[\s\S])*\*\/)\s*this\.(\w+)\b/g

/** `/** @type {string} *\/ this.name = name`: fields that a constructor fills. */
export const fieldsToldIn = (maker: Syntax): Field[] =>
  maker.text.includes('@type')
    ? [...maker.text.matchAll(filled)].flatMap(([, comment = '', name = '']): Field[] => {
        const type = tagsIn(comment).find((one) => one.name === 'type')?.type
        return type ? [{ name, type, marks: [] }] : []
      })
    : []
