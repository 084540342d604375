import { create } from 'zustand'
import { isRecord } from '../../base/record'
import { walkTree } from '../../base/tree'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { buildNavigationTree } from '../../openapi/navigation/build-navigation-tree'
import type { NavigationNode, NavigationTree } from '../../openapi/navigation/node'
import { parseSpecCached, recallSpec } from '../../openapi/parse-spec'
import { openSpecReader, type SpecReader } from '../../platform/spec-reader'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { useDocumentStore } from '../documents/use-document-store'

/** The document on the screen as all views read it: one parse serves them all. */
export interface ActiveSpec {
  documentId: string | null
  /** Read-only. Null when there is nothing to show: no document, or a text that can't be parsed. */
  document: OpenApiDocument | null
  /** A newer text is being read; until then `document` is the one before it. */
  isReading: boolean
}

const store = create<ActiveSpec>()(() => ({ documentId: null, document: null, isReading: false }))

export const getActiveSpec = store.getState
/** Holds still in a view that is hidden. */
export const useActiveSpec = createFrozenSelector(store)

/** A shorter text is parsed at once; a longer one in a worker, when the typing pauses. */
const longText = 49_152
const pause = 120

let followedText: string | undefined
let reader: SpecReader | undefined
let timer: ReturnType<typeof setTimeout> | undefined

/** Keeps the parsed document in step with the text, for as long as the page lives. */
function follow() {
  const { documents, activeId } = useDocumentStore.getState()
  const { value: text = '', loaded } = documents.find(({ id }) => id === activeId) ?? {}
  const isOther = activeId !== getActiveSpec().documentId
  if (loaded === false || (text === followedText && !isOther)) return
  followedText = text
  clearTimeout(timer)
  if (isOther) {
    reader?.close()
    reader = undefined
  }

  const show = (document: unknown, readText: string) => {
    // A newer text is on its way, or shown already.
    if (readText !== followedText) return
    store.setState({
      documentId: activeId,
      document: isRecord(document) ? document : null,
      isReading: false,
    })
  }
  if (text.length < longText || recallSpec(text)) return show(parseOrNull(text), text)
  store.setState({ documentId: activeId, isReading: true, ...(isOther && { document: null }) })
  reader ??= openSpecReader(show)
  timer = setTimeout(reader.read, isOther ? 0 : pause, text)
}

useDocumentStore.subscribe(follow)
follow()

function parseOrNull(text: string): unknown {
  try {
    return parseSpecCached(text)
  } catch {
    return null
  }
}

/** A document's operation as the navigators know it. */
export function findOperationNode(
  document: OpenApiDocument,
  { path, method }: EndpointLocation,
): NavigationNode | undefined {
  for (const { node } of walkTree(navigationTreeOf(document).root.children ?? [])) {
    const { metadata } = node
    if (
      metadata?.kind === 'operation' &&
      metadata.path === path &&
      metadata.method === method.toLowerCase()
    ) {
      return node
    }
  }
  return undefined
}

const trees = new WeakMap<object, NavigationTree>()

/** The navigation tree of a parsed document, schemas included; built once for all who ask. */
export function navigationTreeOf(document: OpenApiDocument): NavigationTree {
  const tree = trees.get(document) ?? buildNavigationTree(document)
  trees.set(document, tree)
  return tree
}
