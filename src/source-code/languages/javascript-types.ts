/*
 * Translates syntax nodes of TypeScript types into the `Type` model, and has helpers for names,
 * constants, fields and aliases. The central function calls itself for nested types and answers
 * unknown for kinds of nodes that it has no case for. Object types go through the field reader,
 * which comes back to it for the type of each property. Aliases are settled in a second step,
 * which takes a finished type and decides whether it makes an interface.
 */
import { type Expression, type Field, named, nothing, type Type, type TypeCode } from '../code'
import type { Syntax } from '../syntax'
import { docsOf, numberOf, unescaped } from './reading'

export const isDoc = (text: string) => text.startsWith('/**')

/**
 * Takes off one quote at either end before unescaping, so the node has to be a quoted string;
 * without a node the result is an empty text.
 */
export const stringOf = (node: Syntax | undefined): string => (node ? unescaped(node.text.slice(1, -1)) : '')

export function constantOf(node: Syntax): Expression {
  switch (node.type) {
    case 'string':
      return { is: 'text', value: stringOf(node) }
    case 'true':
    case 'false':
      return { is: 'constant', value: node.type === 'true' }
    case 'null':
      return { is: 'constant', value: null }
    default:
      return numberOf(node.text)
  }
}

/**
 * An annotation such as `: string` wraps its type in a node of its own, which is opened here;
 * other nodes are read as the type itself.
 */
export const annotated = (node: Syntax | undefined): Type | undefined =>
  node && type(node.type === 'type_annotation' ? node.children[0] : node)

/** Those of a list, which may have comments between them. */
export function typesIn(node: Syntax): Type[]
export function typesIn(node: Syntax | undefined): Type[] | undefined
export function typesIn(node: Syntax | undefined): Type[] | undefined {
  return node?.children.filter((one) => one.type !== 'comment').map(type)
}

export function type(node: Syntax | undefined): Type {
  // Callers may pass a child that isn't there, without checking it first.
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'predefined_type':
    case 'type_identifier':
    case 'identifier':
    case 'nested_type_identifier':
      return named(node.text)
    // `import('./user').User`
    case 'member_expression':
    case 'call_expression':
      return named(node.text)
    case 'flow_maybe_type':
      return { is: 'nullable', of: type(node.children[0]) }
    case 'generic_type':
      return named(node.get('name')?.text ?? '', typesIn(node.get('type_arguments')))
    case 'array_type':
      return { is: 'list', of: type(node.children[0]) }
    case 'readonly_type':
    case 'parenthesized_type':
      return type(node.children[0])
    case 'conditional_type': {
      // `T extends Promise<infer U> ? U : T` is `T` for most.
      const other = type(node.get('alternative'))
      // `T extends string ? T : never` has nothing in its alternative, so the other branch is
      // taken.
      const isNever = other.is === 'named' && other.name === 'never'
      return isNever ? type(node.get('consequence')) : other
    }
    case 'tuple_type':
      return { is: 'tuple', of: typesIn(node) }
    case 'object_type': {
      const index = node.first('index_signature')
      const fields = fieldsOf(node)
      // `{ [id: string]: User }` is a map of User. As soon as there is a named property, the
      // fields win and the index signature is left out.
      return index && fields.length === 0
        ? { is: 'map', of: annotated(index.get('type'))! }
        : { is: 'object', fields }
    }
    case 'union_type': {
      // A longer union may come as unions within unions; inner ones are already flat when they
      // return, so opening one level is enough.
      const parts = typesIn(node).flatMap((one) => (one.is === 'either' ? one.of : [one]))
      const isNull = (one: Type) => one.is === 'named' && one.name === 'null'
      const rest = parts.filter((one) => !isNull(one) && !(one.is === 'named' && one.name === 'undefined'))
      // `string | null` leaves one part and becomes a nullable string, not a choice of one.
      // `string | undefined` becomes just string; `mayLack` looks for the undefined in the source
      // text instead.
      const either: Type = rest.length === 1 ? rest[0]! : { is: 'either', of: rest }
      return parts.some(isNull) ? { is: 'nullable', of: either } : either
    }
    case 'intersection_type':
      return { is: 'all', of: typesIn(node).flatMap((one) => (one.is === 'all' ? one.of : [one])) }
    case 'literal_type': {
      const value = node.children[0] ? constantOf(node.children[0]) : nothing
      if (value.is === 'text') return { is: 'exactly', value: value.value }
      // A null falls through to `named`, which is the form that the union case looks for.
      if (value.is === 'constant' && value.value !== null) return { is: 'exactly', value: value.value }
      return named(node.text)
    }
    case 'type_query':
      return { is: 'of-value', value: valueNamed((node.children[0]?.text ?? '').replace(/<.*$/s, '')) }
    case 'lookup_type': {
      // `User['name']` gives the part `name` of User; with an index that is no literal, as in
      // `User[Key]`, the name is left out.
      const [of, at] = node.children
      const name = at?.type === 'literal_type' ? stringOf(at.children[0]) : undefined
      return { is: 'part', of: type(of), ...(name && { name }) }
    }
    default:
      return { is: 'unknown' }
  }
}

export const typeNames = (node: Syntax): string[] =>
  (node.get('type_parameters')?.children ?? []).map((one) => one.get('name')?.text ?? '')

/** `hash<Text extends string>(value: Text)` takes a text, whichever that is. */
export function plainLimits(node: Syntax): ReadonlyMap<string, Type> {
  // The pattern takes the whole constraint, so `extends User` or `extends string | number` gives
  // no entry.
  const limits = (node.get('type_parameters')?.children ?? []).flatMap((one): [string, Type][] => {
    const [, limit] = /^extends\s+(string|number|boolean)$/.exec(one.get('constraint')?.text ?? '') ?? []
    return limit ? [[one.get('name')?.text ?? '', named(limit)]] : []
  })
  return new Map(limits)
}

/** `type User = { … }` is an interface in other words, and `Base & { … }` one that builds on another. */
export function aliasCode(code: TypeCode, of: Type): TypeCode {
  if (of.is === 'object') return { ...code, sort: 'interface', fields: of.fields }
  const parts = of.is === 'all' ? of.of : []
  // `type UserId = string & { readonly brand: 'user' }` is a text.
  const isPlain = (one: Type): boolean =>
    one.is === 'exactly' ||
    (one.is === 'either' && one.of.every(isPlain)) ||
    (one.is === 'named' && /^(?:string|number|bigint|boolean)$/.test(one.name))
  // Has to come before the split into bases and own fields, or `string & { … }` would become an
  // interface with the base `string`.
  const plain = parts.find(isPlain)
  if (plain) return { ...code, type: plain }
  const own = parts.filter((one) => one.is === 'object')
  const bases = parts.filter((one) => one.is === 'named')
  // Each part must be an object or a name, with at least one object. `Base & { id: string }` has 1
  // + 1 of 2 parts and becomes an interface; `Base & Other` has no object and stays an alias.
  return own.length > 0 && own.length + bases.length === parts.length
    ? { ...code, sort: 'interface', bases, fields: own.flatMap(({ fields }) => fields) }
    : { ...code, type: of }
}

/** `'first-name': string` */
export const nameOf = (name: Syntax | undefined): string =>
  name?.type === 'string' ? stringOf(name) : (name?.text ?? '')

export function fieldsOf(body: Syntax | undefined): Field[] {
  const docs = docsOf(body?.children ?? [], isDoc)
  return (body?.children ?? []).flatMap((part): Field[] => {
    // Methods and index signatures give no field, which is why an object with only an index
    // signature counts as empty in `type`.
    if (part.type !== 'property_signature') return []
    const doc = docs.get(part)
    return [
      {
        name: nameOf(part.get('name')),
        type: annotated(part.get('type')),
        ...((isOptional(part) || mayLack(part)) && { optional: true }),
        marks: [],
        ...(doc && { doc }),
      },
    ]
  })
}

/**
 * Arguments of a decorator may hold `:`, `=` or `?`, which would mislead the search for a question
 * mark before the first colon.
 */
const withoutMarks = (node: Syntax) =>
  node.every('decorator').reduce((text, one) => text.replace(one.text, ''), node.text)

/** `name?: …` */
export const isOptional = (node: Syntax): boolean => /^[^:=]*\?\s*(?::|;|$)/.test(withoutMarks(node))

/** `name: string | undefined`: JSON leaves it out. */
function mayLack(node: Syntax): boolean {
  // Tests the source text, since `type` has dropped `undefined` by the time that the field is
  // built.
  const [of] = node.get('type')?.children ?? []
  return of?.type === 'union_type' && /(?:^|\|)\s*undefined\s*(?:\||$)/.test(of.text)
}

/** `typeof limits.most` */
const valueNamed = (path: string): Expression => {
  // `limits.most` becomes the member `most` of the name `limits`; longer paths nest further, with
  // the last member outermost.
  const [first = '', ...members] = path.split('.')
  return members.reduce<Expression>((of, name) => ({ is: 'member', of, name }), { is: 'name', name: first })
}
