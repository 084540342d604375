/*
 * Turns the type and pattern nodes of a Rust syntax tree into the `Type` and `Pattern` of
 * `../code`. Both walks call themselves for what is nested and accept a missing node, answering
 * `unknown` or an empty text, so a lookup can be handed over unchecked. They share one piece of
 * state, `self`: `within` sets it while an `impl` is read, and `type` looks there when the source
 * says `Self`.
 */
import { type Mark, named, type Parameter, type Pattern, type Type } from '../code'
import type { Syntax } from '../syntax'

// The types and patterns of Rust.

/** The type whose methods are being read, which they call `Self`. */
export let self: Syntax | undefined

/**
 * `read` must finish its work before it returns: anything read later would see the outer `self`
 * again. An undefined type hides the outer one too.
 */
export function within<Result>(type: Syntax | undefined, read: () => Result): Result {
  const before = self
  self = type
  try {
    return read()
  } finally {
    // Put back even when `read` throws, or `Self` would go on meaning a type whose `impl` is over.
    self = before
  }
}

export function pattern(node: Syntax | undefined): Pattern {
  if (!node) return ''
  switch (node.type) {
    // `Path(id)` takes one thing out of its wrapping.
    case 'tuple_struct_pattern': {
      // The name before the brackets is dropped: `Path(id)` gives `id`, and `Pair(a, b)` gives the
      // items `a` and `b`.
      const inner = node.children.filter((one) => one.field !== 'type')
      return inner.length === 1 ? pattern(inner[0]) : { items: inner.map(pattern) }
    }
    case 'tuple_pattern':
      return { items: node.children.map(pattern) }
    case 'struct_pattern':
      return {
        fields: node.every('field_pattern').map((one) => {
          const key = one.get('name')?.text ?? ''
          const inner = one.get('pattern')
          return { key, to: inner ? pattern(inner) : key }
        }),
      }
    case 'mut_pattern':
    case 'ref_pattern':
    case 'reference_pattern':
      // What is named stands last, after any `mut`: `ref mut user` gives `user`.
      return pattern(node.children.at(-1))
    default:
      return node.text
  }
}

/** `#[cfg(feature = "signed")] T: Signs, #[cfg(not(feature = "signed"))] T: Lists` is one. */
export const typeNames = (node: Syntax): string[] => [
  ...new Set(
    (node.get('type_parameters')?.children ?? []).flatMap((one) =>
      one.type === 'type_parameter' ? [one.get('name')?.text ?? ''] : [],
    ),
  ),
]

export const parametersOf = (node: Syntax | undefined): Parameter[] =>
  (node?.children ?? []).flatMap((one): Parameter[] => {
    if (one.type === 'self_parameter' || one.type.endsWith('comment') || one.type === 'attribute_item')
      return []
    const to = pattern(one.type === 'parameter' ? one.get('pattern') : one)
    const noted = one.get('type')
    const name = typeof to === 'string' ? to : ''
    // `(a, b): (u8, u8)` has no single name, so the name is empty and `to` holds the pattern.
    return [{ name, ...(!name && { to }), ...(noted && { type: type(noted) }), marks: [] }]
  })

/** `#[serde(into = "ShortId")] struct CarId(u64)` */
export function typeSent(marks: readonly Mark[]): Type | undefined {
  const said = marks.filter(({ name }) => name === 'serde').flatMap(({ args }) => args)
  const into = said.find(({ name }) => name === 'into')?.value
  return into?.is === 'text' ? named(into.value) : undefined
}

export function type(node: Syntax | undefined): Type {
  if (!node) return { is: 'unknown' }
  switch (node.type) {
    case 'generic_type':
    case 'generic_type_with_turbofish': {
      const name = (node.get('type')?.text ?? '').split('::').at(-1)!
      // Lifetimes say nothing about the value: `Cow<'a, str>` is a `Cow` of `str`.
      const of = (node.get('type_arguments')?.children ?? [])
        .filter((one) => one.type !== 'lifetime')
        .map(type)
      return named(name, of)
    }
    case 'reference_type':
    case 'pointer_type':
      return type(node.get('type'))
    case 'array_type':
      return node.get('element')?.text === 'u8'
        ? named('[u8]')
        : { is: 'list', of: type(node.get('element') ?? node.children[0]) }
    case 'tuple_type':
      return { is: 'tuple', of: node.children.map(type) }
    case 'unit_type':
      return named('()')
    case 'abstract_type':
    case 'dynamic_type':
    case 'bounded_type':
      return named(`impl ${(node.get('trait') ?? node.children[0])?.text ?? ''}`)
    default:
      return node.text === 'Self' && self ? type(self) : named(node.text)
  }
}
