/*
 * Runs designs in the background, at most one for each key, and publishes their phase, error and
 * omission in a store for the screens. Controllers and sent texts are kept beside the store under
 * the same keys. A run registers its controller, watches the document, asks for the design and
 * saves it, and each step after a wait has to reckon with having been aborted or replaced
 * meanwhile.
 */
import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { createAiChatClient } from '../../ai/create-chat-client'
import type { RepairPhase } from '../../ai/model/chat-client'
import { resolveReplyLanguage } from '../../ai/reply-languages'
import { isText } from '../../base/record'
import { readWholeText } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { DialectId } from '../core/sql/dialects'
import { designDataModel } from './design-data-model'
import { designFailureText } from './design-failure-text'
import { designKey, useDataModelDesignsStore } from './designs-store'

export interface DesignRun {
  phase: RepairPhase
  /**
   * In milliseconds, as from Date.now; it stays the same through all phases of a run.
   */
  startedAt: number
}

interface DesignRuns {
  /** By `designKey`. They go on while other screens are shown. */
  running: Readonly<Record<string, DesignRun | undefined>>
  /** Why the last one has failed. */
  errors: Readonly<Record<string, string>>
  /** What the last one could not heed. */
  omissions: Readonly<Record<string, string>>
}

export const useDesignRuns = create<DesignRuns>()(() => ({ running: {}, errors: {}, omissions: {} }))

const controllers = new Map<string, AbortController>()
/** What was last sent for each design: the same text isn't sent again by itself, whatever came of it. */
const sentTexts = new Map<string, string>()

export const wasSent = (key: string, text: string): boolean => sentTexts.get(key) === text
export const forgetSent = (key: string): void => void sentTexts.delete(key)

const setRun = (key: string, run?: DesignRun) =>
  useDesignRuns.setState(({ running }) => ({ running: { ...running, [key]: run } }))

const setError = (key: string, error: string): void =>
  useDesignRuns.setState(({ errors }) => ({ errors: { ...errors, [key]: error } }))

/**
 * Aborts before it clears the run, so that late progress is already ignored. Without a run under
 * the key it does no harm, and an error message is left as it is.
 */
export function stopDesign(key: string): void {
  controllers.get(key)?.abort()
  controllers.delete(key)
  setRun(key)
}

/** Has the tables behind a document designed, and saves them as a new version. An edit of the document ends it. */
export async function runDesign(documentId: string, dialect: DialectId): Promise<void> {
  // Awaited before the text is read, so edits made during this wait are still included.
  if (!(await modelConnected())) return
  const key = designKey(documentId, dialect)
  const currentText = () => useDocumentStore.getState().documents.find(({ id }) => id === documentId)?.value
  const spec = currentText()
  if (spec === undefined) return

  // Ends an earlier run of the same key before the new controller takes its place in the map.
  stopDesign(key)
  const controller = new AbortController()
  const { signal } = controller
  controllers.set(key, controller)
  sentTexts.set(key, spec)
  setError(key, '')
  const startedAt = Date.now()
  // An aborted run must not write its phase over that of its successor.
  const onProgress = (phase: RepairPhase) => !signal.aborted && setRun(key, { phase, startedAt })
  onProgress('requesting')
  // Called at every change of the store, hence the comparison. A removed document has no text,
  // which differs too and ends the run.
  const unfollow = useDocumentStore.subscribe(() => {
    if (currentText() !== spec && !signal.aborted) stopDesign(key)
  })
  try {
    const document = await readWholeText(documentId, spec)
    if (!isText(document?.openapi)) throw new Error(i18n.t('database.quick.invalidSpec'))
    // Throws into the catch below, which stays silent for an aborted run.
    signal.throwIfAborted()
    const { designs, save } = useDataModelDesignsStore.getState()
    const currentDesign = designs[key]?.plan
    const language = resolveReplyLanguage()
    const { design, omission = '' } = await designDataModel(createAiChatClient(), {
      spec,
      dialect,
      instructions: '',
      ...(currentDesign && { currentDesign }),
      language,
      signal,
      onProgress,
    })
    // The answer can arrive in spite of the abort; saving it would store a design for an outdated
    // text.
    if (signal.aborted) return
    save(key, design, spec)
    useDesignRuns.setState(({ omissions }) => ({ omissions: { ...omissions, [key]: omission } }))
  } catch (error) {
    if (!signal.aborted) setError(key, designFailureText(error))
  } finally {
    unfollow()
    // A replaced run gets here late, when the key already belongs to the next one. Without this
    // comparison it would stop its successor.
    if (controllers.get(key) === controller) stopDesign(key)
  }
}
