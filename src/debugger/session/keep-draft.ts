import type { Operation } from '../../openapi/document'
import { onFarewell } from '../../platform/last-writes'
import { clearJournal, writeJournal } from '../../request/draft-journal'
import { debugDraftOf } from '../../request/model/debug-draft'
import type { DebugSessionStore } from './debug-session-store'
import { type DraftDirtyTracker, hasDraftChange } from './draft-tracker'
import { saveRequest, updateScratch } from './keep-request'
import { journalKeyOf, type SessionTarget } from './session-target'

const pause = 250

/** What was typed a moment ago, of all sessions. */
const waiting = new Set<() => void>()

onFarewell(() => {
  for (const flush of [...waiting]) flush()
})

export interface DraftKeeper {
  /** Writes down what was edited, now. */
  flush: () => void
  /** Makes it what the request is when it is opened next. False when the request has gone. */
  save: () => boolean
  /** The request as it is now comes from its document: edits count from here. */
  restart: () => void
  end: () => void
}

interface KeepOptions {
  store: DebugSessionStore
  tracker: DraftDirtyTracker
  target: () => SessionTarget
  /** The operation with the request as it was saved. */
  saved: Operation
  build: () => Operation
}

/** Writes down what is edited soon after, so that it outlives the application, whatever ends it. */
export function keepDraft({
  store,
  tracker,
  target,
  saved: savedOperation,
  build,
}: KeepOptions): DraftKeeper {
  let saved = debugDraftOf(savedOperation)
  let timer: ReturnType<typeof setTimeout> | undefined

  function cancel() {
    clearTimeout(timer)
    waiting.delete(flush)
  }

  function flush() {
    cancel()
    const key = journalKeyOf(target())
    const operation = build()
    const isThere = updateScratch(target(), operation)
    if (isThere && tracker.check()) writeJournal(key, { saved, edited: debugDraftOf(operation) })
    else clearJournal(key)
  }

  function save(): boolean {
    cancel()
    const key = journalKeyOf(target())
    const operation = build()
    if (!saveRequest(target(), operation)) return false
    saved = debugDraftOf(operation)
    tracker.save()
    clearJournal(key)
    return true
  }

  const unsubscribe = store.subscribe((state, before) => {
    if (!hasDraftChange(state, before)) return
    clearTimeout(timer)
    timer = setTimeout(flush, pause)
    waiting.add(flush)
  })
  return {
    flush,
    save,
    restart: () => {
      saved = debugDraftOf(build())
    },
    end: () => {
      unsubscribe()
      if (waiting.has(flush)) flush()
    },
  }
}
