import { findNodeAtLocation, findNodeAtOffset, type Node, parseTree } from 'jsonc-parser'
import type { DocumentPath } from './document-path'
import { TextLines } from './text-lines'

/** A JSON text, half typed perhaps, with the place of each key and value. */
export class JsonDocumentModel extends TextLines {
  private static last: JsonDocumentModel | undefined

  static of(text: string): JsonDocumentModel {
    if (JsonDocumentModel.last?.text !== text) JsonDocumentModel.last = new JsonDocumentModel(text)
    return JsonDocumentModel.last!
  }

  /** Absent when nothing can be read. */
  readonly root: Node | undefined

  private constructor(text: string) {
    super(text)
    this.root = treeOf(text)
  }

  findNode(path: DocumentPath): Node | undefined {
    return this.root && findNodeAtLocation(this.root, path)
  }

  /** The innermost node around the offset; a node's end counts as inside. */
  findNodeAtOffset(offset: number): Node | undefined {
    return this.root && findNodeAtOffset(this.root, offset, true)
  }
}

function treeOf(text: string): Node | undefined {
  try {
    return parseTree(text, [], { allowTrailingComma: true, allowEmptyContent: true })
  } catch {
    // Thousands of brackets within each other exhaust the parser's stack.
    return undefined
  }
}

/** What stands in a part of a text that is too long for a model of its own. */
export function nodeWithin(text: string, start: number, end: number): Node | undefined {
  const moved = (node: Node): Node => ({
    ...node,
    offset: node.offset + start,
    ...(node.children && { children: node.children.map(moved) }),
  })
  const node = treeOf(text.slice(start, end))
  return node && moved(node)
}

/** The keys of an object node, in order. */
export const objectKeys = (node: Node | undefined): string[] =>
  node?.type === 'object' ? (node.children ?? []).map((property) => property.children![0]!.value) : []
