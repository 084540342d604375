/*
 * Reads Go type syntax into the `Type` shapes of the code model, and struct bodies into fields and
 * embedded bases. `type` is the recursive centre: results, parameters and fields all pass their
 * type nodes to it, and it calls back into `membersOf` for a struct written inline and into
 * `resultType` for a function type. Syntax it does not know becomes `unknown` rather than an
 * error, so callers need no failure path. Nothing is kept between calls.
 */
import { type Field, type Mark, named, type Parameter, type Type, type TypeCode } from '../code'
import type { Syntax } from '../syntax'
import { docsOf, unescaped } from './reading'

// The types of Go, and the fields of its structs.

export const isPublic = (name: string) => /^\p{Lu}/u.test(name)

/**
 * A lone result is given as itself and several become a tuple. Names that share a type count one
 * by one: `(a, b int)` is a tuple of two ints, while `(err error)` is just `error`.
 */
export function resultType(node: Syntax): Type {
  if (node.type !== 'parameter_list') return type(node)
  const types = node.children.flatMap((one) =>
    (one.all('name').length > 0 ? one.all('name') : [one]).map(() => type(one.get('type'))),
  )
  return types.length === 1 ? types[0]! : { is: 'tuple', of: types }
}

export const parametersOf = (node: Syntax | undefined): Parameter[] =>
  (node?.children ?? []).flatMap((one): Parameter[] => {
    if (one.type === 'comment') return []
    const rest = one.type === 'variadic_parameter_declaration'
    const of = type(one.get('type'))
    const names = one.all('name').map(({ text }) => text)
    // An unnamed parameter still yields one entry, with an empty name, so that the count and the
    // positions stay right. `a, b int` yields two.
    return (names.length > 0 ? names : ['']).map((name) => ({
      name,
      type: rest ? { is: 'list', of } : of,
      ...(rest && { rest }),
      marks: [],
    }))
  })

export const typeNames = (node: Syntax): string[] =>
  (node.get('type_parameters')?.children ?? []).flatMap((one) => one.all('name').map(({ text }) => text))

export function membersOf(struct: Syntax): Pick<TypeCode, 'fields' | 'bases' | 'unwritten'> {
  const bases: Type[] = []
  const unwritten: Type[] = []
  const parts = struct.first('field_declaration_list')?.children ?? []
  const docs = docsOf(parts, () => true)
  const fields = parts.flatMap((one): Field[] => {
    if (one.type !== 'field_declaration') return []
    const of = type(one.get('type'))
    const marks = tagsOf(one.get('tag'))
    const names = one.all('name').map(({ text }) => text)
    const doc = docs.get(one)
    if (names.length > 0) {
      // `X, Y int` makes two fields that share type, marks and doc, but each is hidden or not by
      // its own name.
      return names.map((name) => ({
        name,
        type: of,
        marks,
        ...(doc && { doc }),
        ...(!isPublic(name) && { hidden: true }),
      }))
    }
    // An embedded type lends its fields, unless a tag makes it one itself.
    const inner = of.is === 'nullable' ? of.of : of
    if (inner.is !== 'named') return []
    const tag = marks.find((mark) => mark.name === 'json')?.args[0]?.value
    // No name, or one that starts with a comma or dash, keeps the type embedded: `json:",inline"`
    // makes a base, `json:"owner"` goes on to become a field.
    if (tag?.is !== 'text' || !tag.value || /^[,-]/.test(tag.value)) {
      bases.push(inner)
      if (tag?.is === 'text' && tag.value === '-') unwritten.push(inner)
      return []
    }
    // An embedded type is called by its last part, so `*models.Base` becomes the field `Base`,
    // still nullable.
    return [{ name: inner.name.split('.').at(-1)!, type: of, marks }]
  })
  return { fields, bases, ...(unwritten.length > 0 && { unwritten }) }
}

function tagsOf(node: Syntax | undefined): Mark[] {
  // Cuts off the quotes around the whole tag. Without a tag the text is empty and nothing matches,
  // so `node!` below is reached only with a node.
  const text = node?.text.slice(1, -1) ?? ''
  return [...text.matchAll(/([\w-]+):"((?:[^"\\]|\\.)*)"/g)].map(([, name, value]) => ({
    name: name!,
    args: [{ value: { is: 'text', value: unescaped(value!) } }],
    line: node!.line,
  }))
}

export function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'type_identifier':
    case 'qualified_type':
    case 'identifier':
    case 'selector_expression':
      return named(node.text)
    case 'generic_type':
      return named(node.get('type')?.text ?? '', node.get('type_arguments')?.children.map(type))
    case 'type_elem':
    case 'parenthesized_type':
      return type(node.children[0])
    case 'pointer_type':
      return { is: 'nullable', of: type(node.children[0]) }
    case 'slice_type':
    case 'array_type':
    case 'implicit_length_array_type': {
      const of = type(node.get('element'))
      // Bytes are written as one text, but not those of an array, such as `[4]byte`.
      const isText = node.type === 'slice_type' && of.is === 'named' && /^(?:byte|uint8)$/.test(of.name)
      return isText ? named('[]byte') : { is: 'list', of }
    }
    case 'map_type':
      return { is: 'map', of: type(node.get('value')) }
    case 'function_type': {
      const takes = node.get('parameters')?.children ?? []
      return {
        is: 'function',
        of: takes.flatMap((one) => {
          const said = type(one.get('type'))
          // `func(a, b int)` takes two values, so the type is repeated for each name; an unnamed
          // parameter counts once.
          return one.all('name').length > 1 ? one.all('name').map(() => said) : [said]
        }),
        ...(node.get('result') && { gives: resultType(node.get('result')!) }),
      }
    }
    case 'struct_type': {
      const { fields, bases } = membersOf(node)
      return bases.length > 0
        ? { is: 'all', of: [...bases, { is: 'object', fields }] }
        : { is: 'object', fields }
    }
    // `interface{}` is written `any`, too.
    case 'interface_type':
      return node.children.length === 0 ? named('any') : { is: 'unknown' }
    default:
      return { is: 'unknown' }
  }
}
