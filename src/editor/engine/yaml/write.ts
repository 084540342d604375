/*
 * Writes a JavaScript value as YAML in stages: `represent` builds a node tree, the passes for flow
 * style and key order change that tree in place, and `present` turns it into text. `transform`
 * runs after both passes, so it sees their result and has the last word.
 */
import { collectionStyle } from './events'
import { type MappingNode, skipChildren, visit, type YamlDocument } from './nodes'
import { present } from './present'
import type { PresenterOptions } from './presenter-options'
import { type RepresentOptions, represent } from './represent'
import { scalarStyleRules } from './scalar-style'
import { extendedSchema } from './tag-types'

export interface DumpOptions extends PresenterOptions, RepresentOptions {
  /** Collections this deep are written in brackets; the root has depth 0, -1 means never. */
  flowLevel: number
  /**
   * `true` sorts by code units; a function gets the texts of two keys.
   */
  sortKeys: boolean | ((a: string, b: string) => number)
  /** May change the documents before they are written. */
  transform(documents: YamlDocument[]): void
}

export const presenterDefaults: PresenterOptions = {
  schema: extendedSchema,
  indent: 2,
  seqNoIndent: false,
  seqInlineFirst: true,
  lineWidth: 80,
  flowBracketPadding: false,
  flowSkipCommaSpace: false,
  flowSkipColonSpace: false,
  quoteFlowKeys: false,
  quoteStyle: 'single',
  forceQuotes: false,
  scalarStyleRules,
  tagBeforeAnchor: false,
}

const dumpDefaults: DumpOptions = {
  ...presenterDefaults,
  skipInvalid: false,
  noRefs: false,
  flowLevel: -1,
  sortKeys: false,
  transform() {},
}

/** Writes a value as YAML. */
export function dump(value: unknown, options: Partial<DumpOptions> = {}): string {
  // An option given as `undefined` still replaces its default; leave the key out to keep the
  // default.
  const settings = { ...dumpDefaults, ...options }
  const { flowLevel, sortKeys, transform } = settings
  const contents = represent(value, settings)
  const documents: YamlDocument[] = [{ contents, directives: [], explicitStart: false, explicitEnd: false }]
  if (contents && flowLevel >= 0) {
    // With `flowLevel` 1 the root stays in block style and collections directly below it get
    // brackets. Their children are skipped, as they lie inside those brackets anyway.
    visit(contents, (node, depth) => {
      if (depth < flowLevel || node.kind === 'scalar' || node.kind === 'alias') return undefined
      node.style = collectionStyle.flow
      return skipChildren
    })
  }
  if (contents && sortKeys) {
    const compare = typeof sortKeys === 'function' ? sortKeys : byCodeUnits
    visit(contents, (node) => {
      if (node.kind === 'mapping') node.items.sort((a, b) => compare(sortText(a), sortText(b)))
    })
  }
  transform(documents)
  return present(documents, settings)
}

/**
 * Independent of the locale: `B` comes before `a`.
 */
const byCodeUnits = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/**
 * Keys that are not scalars count as empty text, so `byCodeUnits` puts them first, in their
 * existing order.
 */
const sortText = ({ key }: MappingNode['items'][number]): string => (key.kind === 'scalar' ? key.value : '')
