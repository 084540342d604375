/*
 * Turns a value into the tree of nodes it is written as. `nodeOf` picks a type from the schema and
 * makes scalars itself, while `collectionOf` builds lists and mappings and calls `nodeOf` for
 * their members. `refs` and `open` are shared by the whole walk, so that an object met again
 * becomes an alias.
 */
import { collectionStyle, scalarStyle } from './events'
import type { AliasNode, MappingNode, SequenceNode, YamlNode } from './nodes'
import type { TagType, YamlSchema } from './tag-types'

/** Stands for a value that no type of the schema can write. */
const invalid = Symbol('invalid')

export interface RepresentOptions {
  schema: YamlSchema
  /** Leave out what cannot be written instead of failing. */
  skipInvalid: boolean
  /** Write an object that is met twice in full. */
  noRefs: boolean
}

/** The nodes that a value is written as; nothing when it cannot be written. */
export function represent(
  root: unknown,
  { schema, skipInvalid, noRefs }: RepresentOptions,
): YamlNode | undefined {
  const representTypes = schema.tags.filter(({ represent }) => represent)
  const refs = new Map<unknown, SequenceNode | MappingNode>()
  const open = new Set<unknown>()
  let refCounter = 0

  const nodeOf = (value: unknown): YamlNode | typeof invalid => {
    // The first match wins, so the order of the schema's tags matters.
    const type = representTypes.find((each) => each.identify?.(value))
    if (!type) {
      if (skipInvalid) return invalid
      throw new Error(`YAML has no form for a value of the type ${typeof value}`)
    }
    if (type.kind === 'scalar') {
      const tagged = type !== schema.defaultScalarTag && type.implicitFirstChars === undefined
      const text = type.represent!(value)
      return { kind: 'scalar', tag: type.tagName, tagged, style: scalarStyle.plain, value: text }
    }
    const known = refs.get(value)
    if (known && !noRefs) return aliasOf(known)
    // Reached only with `noRefs`, since otherwise `refs` has answered above; written in full, such
    // a value would never end.
    if (open.has(value)) throw new Error('A value that contains itself needs an anchor')
    open.add(value)
    const node = collectionOf(type, value)
    // Closed again, so that `noRefs` still allows the same object twice side by side.
    open.delete(value)
    return node
  }

  const aliasOf = (node: SequenceNode | MappingNode): AliasNode => {
    // The anchor is set on the first alias, so objects met once carry none.
    node.anchor ??= `ref_${refCounter++}`
    return { kind: 'alias', anchor: node.anchor }
  }

  const collectionOf = (
    type: Exclude<TagType, { kind: 'scalar' }>,
    value: unknown,
  ): SequenceNode | MappingNode => {
    const tagged = !/:(?:seq|map)$/.test(type.tagName)
    const node = { tag: type.tagName, tagged, style: collectionStyle.block }
    const members = type.represent!(value) as unknown[]
    if (type.kind === 'sequence') {
      const sequence: SequenceNode = { kind: 'sequence', ...node, items: [] }
      // Registered before the members are walked, so that one pointing back finds a node to name.
      refs.set(value, sequence)
      for (const member of members) {
        const item = nodeOf(member)
        if (item !== invalid) sequence.items.push(item)
      }
      return sequence
    }
    const mapping: MappingNode = { kind: 'mapping', ...node, items: [] }
    refs.set(value, mapping)
    for (const [name, member] of members as [unknown, unknown][]) {
      const key = nodeOf(name)
      const item = nodeOf(member)
      // A pair is left out whole when either half cannot be written.
      if (key !== invalid && item !== invalid) mapping.items.push({ key, value: item })
    }
    return mapping
  }

  const node = nodeOf(root)
  return node === invalid ? undefined : node
}
