import { create } from 'zustand'
import { isRecord } from '../../base/record'
import { atOnce, inSteps } from '../../base/steps'
import { walkTree } from '../../base/tree'
import type { OpenApiDocument } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { buildNavigationTree } from '../../openapi/navigation/build-navigation-tree'
import type { NavigationNode, NavigationTree } from '../../openapi/navigation/node'
import { readJsonSpec, readSpec, recallSpec, type SpecText } from '../../openapi/parse-spec'
import { openSpecReader, type SpecReader } from '../../platform/spec-reader'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { useDocumentStore } from '../use-document-store'
import { activeDocument } from '../workspace-document'
import { forgetFilesBeside, onFilesBesideChanged, readShown } from './files-beside'
import './forget-texts'

/** The document on the screen as all views read it: one parse serves them all. */
export interface ActiveSpec {
  documentId: string | null
  /**
   * Read-only. While somebody types, a text is often neither JSON nor YAML: this is then its last state that was. Null
   * before there was any.
   */
  document: OpenApiDocument | null
  /**
   * The same with the files that it refers to, in the terms of version 3 whatever its own are: for whoever reads it and
   * changes nothing. Null until they are read.
   */
  whole: OpenApiDocument | null
  /** The text as it stands can't be parsed. */
  isBroken: boolean
  /** A newer text is being read. */
  isReading: boolean
}

const nothing = { document: null, whole: null, isBroken: false, isReading: false }
const store = create<ActiveSpec>()(() => ({ documentId: null, ...nothing }))

export const getActiveSpec = store.getState
export const onActiveSpec = store.subscribe
/** Holds still in a view that is hidden. */
export const useActiveSpec = createFrozenSelector(store)

/** A shorter text is parsed at once; a longer one in a worker, when the typing pauses. */
const longText = 49_152
const pause = 120
/** What such a text says is worked out in steps. */
const hugeText = 1_000_000

let followedText: string | undefined
/** What the active document was when it could last be read. */
let lastSpec: SpecText | undefined
let reader: SpecReader | undefined
let timer: ReturnType<typeof setTimeout> | undefined

/** Keeps the parsed document in step with the text, for as long as the page lives. */
function follow() {
  const state = useDocumentStore.getState()
  const { activeId } = state
  const { value: text = '', loaded } = activeDocument(state) ?? {}
  const isOther = activeId !== getActiveSpec().documentId
  if (loaded === false || (text === followedText && !isOther)) return
  followedText = text
  clearTimeout(timer)
  if (isOther) {
    store.setState({ documentId: activeId, ...nothing })
    reader?.close()
    reader = undefined
    lastSpec = undefined
  }
  if (activeId === null) return
  const isShort = text.length < longText
  const isHuge = text.length > hugeText
  const spec = isShort
    ? tryTo(() => readSpec(text))
    : (recallSpec(text) ?? (isOther && !isHuge ? tryTo(() => atOnce(readJsonSpec(text))) : undefined))
  if (spec || isShort) return show(spec?.document, text)
  store.setState({ isReading: true })
  if (isOther && isHuge) timer = setTimeout(readHuge, 0, text)
  else timer = setTimeout(readAway, isOther ? 0 : pause, text)
}

/** Who leaves a document and comes back meanwhile meets the same reading. No set, which would hash the long texts. */
const beingRead: string[] = []

/** Taking over a whole document from the worker would cost the page more. */
async function readHuge(text: string) {
  if (beingRead.includes(text)) return
  beingRead.push(text)
  try {
    const spec = await inSteps(readJsonSpec(text)).catch(() => undefined)
    if (spec) await show(spec.document, text)
    else if (text === followedText) readAway(text)
  } finally {
    beingRead.splice(beingRead.indexOf(text), 1)
  }
}

/** Only now does the worker start: most documents are only looked at, and it keeps one of its own. */
function readAway(text: string) {
  reader ??= openSpecReader(show, lastSpec)
  reader.read(text)
}

/** At once where that is quick; else when the tree is there that the views ask for first. */
function show(document: unknown, text: string): Promise<void> | undefined {
  // A newer text is on its way, or shown already.
  if (text !== followedText) return undefined
  if (!isRecord(document)) return void store.setState({ isBroken: true, isReading: false })
  const isOld = 'swagger' in document
  if (text.length > hugeText || (isOld && text.length >= longText)) return showLater(document, text)
  showWhole(document, atOnce(wholeOf(document)), text)
  return undefined
}

async function showLater(document: OpenApiDocument, text: string) {
  const whole = await inSteps(wholeOf(document))
  const tree =
    whole && text === followedText && (await inSteps(buildNavigationTree(whole)).catch(() => undefined))
  if (whole && tree) trees.set(whole, tree)
  if (text === followedText) showWhole(document, whole, text)
}

function showWhole(document: OpenApiDocument, whole: OpenApiDocument | undefined, text: string) {
  lastSpec = { text, document }
  store.setState({ document, whole: whole ?? null, isBroken: false, isReading: false })
}

/** Settles when the text is not being read for the screen any more. `recallSpec` knows then what it says. */
export async function whenRead(text: string): Promise<void> {
  const isBeingRead = () => text === followedText && getActiveSpec().isReading
  if (!isBeingRead()) return
  await new Promise<void>((done) => {
    const stop = onActiveSpec(() => {
      if (isBeingRead()) return
      stop()
      done()
    })
  })
}

/** Until a new file has been read, what it says is missing; the rest is there. */
function wholeOf(document: OpenApiDocument) {
  const { documentId } = getActiveSpec()
  return readShown(documentId!, document, () => void lookAgain(documentId))
}

/** The files beside the document say something else now. */
async function lookAgain(documentId = getActiveSpec().documentId) {
  const { document } = getActiveSpec()
  if (!document || getActiveSpec().documentId !== documentId) return
  const whole = await inSteps(wholeOf(document))
  if (whole && getActiveSpec().document === document) store.setState({ whole })
}

globalThis.window?.addEventListener('focus', () => {
  if (forgetFilesBeside()) void lookAgain()
})

onFilesBesideChanged((id) => void lookAgain(id))

useDocumentStore.subscribe(follow)
follow()

function tryTo<Result>(work: () => Result): Result | undefined {
  try {
    return work()
  } catch {
    return undefined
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

/** The same in the document in front, as the latest edit has left it: the views get a large one only later. */
export function findCurrentNode(place: EndpointLocation): NavigationNode | undefined {
  const document = recallSpec(followedText ?? '')?.document ?? getActiveSpec().document
  return isRecord(document) ? findOperationNode(document, place) : undefined
}

const trees = new WeakMap<object, NavigationTree>()

/** The navigation tree of a parsed document, schemas included; built once for all who ask. */
export function navigationTreeOf(document: OpenApiDocument): NavigationTree {
  const tree = trees.get(document) ?? atOnce(buildNavigationTree(document))
  trees.set(document, tree)
  return tree
}
