/*
 * Turns YAML text into values. `readEvents` and `buildTree` supply a tree, which `load` walks from
 * the root: `read` resolves scalars and creates collections empty, filling them as it reads their
 * children. The values of anchored nodes lie in one map where aliases find them, and the counts of
 * aliases and merged keys run through the whole call, so the limits hold for the text and not per
 * node.
 */
import { readEvents } from './event-reader'
import { scalarStyle } from './events'
import { buildTree, type SourceMapping, type SourceNode } from './source-tree'
import {
  type CollectionType,
  coreSchema,
  memberName,
  mergeKey,
  notResolved,
  resolvePlain,
  type ScalarType,
  type YamlSchema,
} from './tag-types'
import { YamlError } from './yaml-error'

export interface LoadOptions {
  schema?: YamlSchema
  /** How many nodes may lie within each other. */
  maxDepth?: number
  /** The most keys that merge keys may copy. */
  maxTotalMergeKeys?: number
  /** -1: no limit. */
  maxAliases?: number
}

export const defaultMaxDepth = 100

/** The value of the text's single document; undefined when there is none. Fails with a `YamlError`. */
export function load(text: string, options: LoadOptions = {}): unknown {
  const { schema = coreSchema, maxDepth = defaultMaxDepth } = options
  const { maxTotalMergeKeys = 10_000, maxAliases = -1 } = options
  const [document, second] = buildTree(text, readEvents(text, maxDepth).events)
  if (second) {
    throw new YamlError(
      'expected a single document in the stream, but found more',
      text,
      offsetOf(second.root),
    )
  }

  /** Aliases share the value of their node, also while it is still being filled. */
  const values = new Map<SourceNode, unknown>()
  let aliases = 0
  let mergedKeys = 0

  const fail = (reason: string, node: SourceNode): never => {
    throw new YamlError(reason, text, offsetOf(node))
  }

  // A lone `!` counts as the default of its kind, so `! 12` is a text and no number. The kind has
  // to match as well: `!!seq` before a scalar fails as unknown.
  const typeOf = (node: Exclude<SourceNode, { kind: 'alias' }>) => {
    const tag = node.tag === undefined || node.tag === '!' ? defaultTags[node.kind] : node.tag
    return (
      schema.tags.find((type) => type.tagName === tag && type.kind === node.kind) ??
      fail(`unknown tag !<${tag}>`, node)
    )
  }

  const read = (node: SourceNode): unknown => {
    if (node.kind === 'alias') {
      if (maxAliases >= 0 && ++aliases > maxAliases) fail(`aliases exceeded maxAliases (${maxAliases})`, node)
      return values.get(node.target)
    }
    if (node.kind === 'scalar') {
      // Only a plain text without a tag may turn into a number or null; a quoted "1" goes on to
      // the text type.
      if (node.tag === undefined && node.event.style === scalarStyle.plain) {
        return remember(node, resolvePlain(node.text, schema).value)
      }
      const value = (typeOf(node) as ScalarType).resolve(node.text, true)
      if (value === notResolved) fail(`cannot resolve a node with !<${node.tag}> explicit tag`, node)
      return remember(node, value)
    }
    const type = typeOf(node) as CollectionType
    // Must be remembered before the children are read: in `&a [*a]` the alias inside needs the
    // list that is being filled.
    const container = remember(node, type.create())
    if (node.kind === 'sequence') for (const item of node.items) type.addItem(container, read(item))
    else fillMapping(node, type, container)
    return container
  }

  const remember = (node: SourceNode & { anchor?: string }, value: unknown) => {
    if (node.anchor !== undefined) values.set(node, value)
    return value
  }

  const fillMapping = (node: SourceMapping, type: CollectionType, container: unknown) => {
    const names = new Set<string>()
    const merged: unknown[] = []
    for (const { key, value } of node.items) {
      const keyValue = read(key)
      if (keyValue === mergeKey) {
        const source = read(value)
        // `<<: *a` names one source and `<<: [*a, *b]` several. They wait until all own keys are
        // known, as `<<` may stand before them.
        merged.push(...(Array.isArray(source) ? source : [source]))
        continue
      }
      const name = memberName(keyValue)
      if (names.has(name)) fail(`duplicated mapping key "${name}"`, key)
      names.add(name)
      type.addItem(container, [keyValue, read(value)])
    }
    // A mapping's own keys win over merged ones, and earlier sources over later ones.
    for (const source of merged) {
      if (typeof source !== 'object' || source === null) {
        fail('cannot merge mappings; the provided source object is unacceptable', node)
      }
      for (const [name, value] of Object.entries(source as object)) {
        if (names.has(name)) continue
        // Names skipped above cost nothing; only keys really copied count.
        if (++mergedKeys > maxTotalMergeKeys) {
          fail(`merge keys exceeded maxTotalMergeKeys (${maxTotalMergeKeys})`, node)
        }
        names.add(name)
        type.addItem(container, [name, value])
      }
    }
  }

  return document && read(document.root)
}

const defaultTags = {
  scalar: 'tag:yaml.org,2002:str',
  sequence: 'tag:yaml.org,2002:seq',
  mapping: 'tag:yaml.org,2002:map',
}

/**
 * An offset of -1 means that the part is absent. Where `start` is, the place of the tag or else of
 * the anchor serves.
 */
function offsetOf(node: SourceNode): number {
  if (node.kind === 'alias') return node.offset
  const { start, tagStart, anchorStart } = node.event
  return [start, tagStart, anchorStart].find((offset) => offset !== -1) ?? 0
}
