/*
 * Builds one tree per document from the flat events in a single forward pass. `readNode` takes
 * events through a shared index and calls itself for children until it meets the end event of the
 * collection. Scalar text is decoded on the way. Tag handles and anchors are replaced at the start
 * of each document, so none carries over into the next. An undeclared handle or unknown alias
 * throws a `YamlError` with its offset.
 */
import {
  type CollectionStartEvent,
  type Directive,
  type DocumentStartEvent,
  type EndEvent,
  eventType,
  type NodeProperties,
  type ScalarEvent,
  type YamlEvent,
} from './events'
import { scalarText } from './scalar-text'
import { YamlError } from './yaml-error'

interface SourceProperties {
  anchor: string | undefined
  /** The full name of an explicit tag; "!" for the non-specific one. */
  tag: string | undefined
}

export interface SourceScalar extends SourceProperties {
  kind: 'scalar'
  event: ScalarEvent
  text: string
}

export interface SourceSequence extends SourceProperties {
  kind: 'sequence'
  event: CollectionStartEvent
  /** Behind the closing bracket; for block style where the next content begins. */
  end: number
  items: SourceNode[]
}

export interface SourceMapping extends SourceProperties {
  kind: 'mapping'
  event: CollectionStartEvent
  end: number
  items: { key: SourceNode; value: SourceNode }[]
}

export interface SourceAlias {
  kind: 'alias'
  offset: number
  name: string
  /**
   * The anchored node itself, not a copy. An alias inside the collection it names makes the tree
   * cyclic, so a walk that follows targets needs a guard.
   */
  target: SourceNode
}

export type SourceNode = SourceScalar | SourceSequence | SourceMapping | SourceAlias

export interface SourceDocument {
  start: DocumentStartEvent
  root: SourceNode
}

/** Puts the flat events together: names resolved, aliases pointing to their nodes. */
export function buildTree(input: string, events: YamlEvent[]): SourceDocument[] {
  const documents: SourceDocument[] = []
  let index = 0
  let tagHandles = new Map<string, string>()
  let anchors = new Map<string, SourceNode>()

  const fail = (reason: string, offset: number): never => {
    throw new YamlError(reason, input, offset)
  }

  const anchorOf = ({ anchorStart, anchorEnd }: NodeProperties): string | undefined =>
    anchorStart === -1 ? undefined : input.slice(anchorStart, anchorEnd)

  const tagOf = ({ tagStart, tagEnd }: NodeProperties): string | undefined => {
    if (tagStart === -1) return undefined
    const tag = input.slice(tagStart, tagEnd)
    // Returned before the handle lookup, so a TAG directive for `!` does not change it.
    if (tag === '!') return tag
    if (tag.startsWith('!<')) return decodeURIComponent(tag.slice(2, -1))
    // `!!str` splits into the handle `!!` and `str`; `!local` into `!` and `local`, where the
    // default prefix `!` restores the same name.
    const handle = /^!(?:[a-z0-9-]*!)?/i.exec(tag)![0]
    const prefix = tagHandles.get(handle) ?? fail(`undeclared tag handle "${handle}"`, tagStart)
    return prefix + decodeURIComponent(tag.slice(handle.length))
  }

  const named = <Node extends SourceNode & SourceProperties>(node: Node): Node => {
    // A repeated anchor replaces the earlier one, so an alias gets the latest node of that name
    // before it.
    if (node.anchor !== undefined) anchors.set(node.anchor, node)
    return node
  }

  const readNode = (): SourceNode => {
    const event = events[index++]!
    switch (event.type) {
      case eventType.scalar:
        return named({
          kind: 'scalar',
          event,
          text: scalarText(input, event),
          anchor: anchorOf(event),
          tag: tagOf(event),
        })
      case eventType.alias: {
        const name = input.slice(event.anchorStart, event.anchorEnd)
        // The range begins behind the `*`, hence the step back by one.
        const target = anchors.get(name) ?? fail(`unidentified alias "${name}"`, event.anchorStart - 1)
        return { kind: 'alias', offset: event.anchorStart - 1, name, target }
      }
      case eventType.sequenceStart: {
        const items: SourceNode[] = []
        // Registered before its items are read, so that an alias within can find it. `end` holds 0
        // until the end event is reached.
        const node = named({
          kind: 'sequence',
          event,
          end: 0,
          items,
          anchor: anchorOf(event),
          tag: tagOf(event),
        })
        while (events[index]!.type !== eventType.end) items.push(readNode())
        node.end = (events[index++] as EndEvent).position
        return node
      }
      case eventType.mappingStart: {
        const items: SourceMapping['items'] = []
        const node = named({
          kind: 'mapping',
          event,
          end: 0,
          items,
          anchor: anchorOf(event),
          tag: tagOf(event),
        })
        // Properties are evaluated in the order written, so the key must stay before the value.
        // Each pair takes two nodes from the events, which is why an absent one needs an empty
        // scalar there.
        while (events[index]!.type !== eventType.end) items.push({ key: readNode(), value: readNode() })
        node.end = (events[index++] as EndEvent).position
        return node
      }
      default:
        throw new Error('A node was expected')
    }
  }

  while (index < events.length) {
    const start = events[index++] as DocumentStartEvent
    tagHandles = readTagHandles(start.directives, fail)
    anchors = new Map()
    documents.push({ start, root: readNode() })
    // Steps over the event that closes the document; between it and the start event stands exactly
    // one root node.
    index++
  }
  return documents
}

function readTagHandles(
  directives: Directive[],
  fail: (reason: string, offset: number) => never,
): Map<string, string> {
  const handles = new Map([
    ['!', '!'],
    ['!!', 'tag:yaml.org,2002:'],
  ])
  for (const { name, parameters, offset } of directives) {
    // Any minor version of 1 passes, such as `1.1`; `2.0` or a missing number fails.
    if (name === 'YAML' && !/^1\.\d+$/.test(parameters[0] ?? '')) {
      fail('unacceptable YAML version of the document', offset)
    }
    if (name !== 'TAG') continue
    const [handle = '', prefix] = parameters
    if (!/^!(?:[a-z0-9-]*!)?$/i.test(handle) || !prefix) fail('malformed TAG directive', offset)
    // The last directive for a handle wins, also over the two defaults above.
    handles.set(handle, prefix!)
  }
  return handles
}
