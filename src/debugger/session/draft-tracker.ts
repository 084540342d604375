import { create } from 'zustand'
import type { OpenApiDocument } from '../../openapi/document'
import { enteredValues } from '../../request/model/entered-values'
import type { RequestState } from '../../request/model/sending/request-state'
import type { DebugSessionStore } from './debug-session-store'

/** What counts as an edit of the request. */
export const DRAFT_FIELDS = [
  'url',
  'serverOverrideId',
  'summary',
  'requestMethod',
  'body',
  'bodyType',
  'otherBodies',
  'bodyFiles',
  'headersText',
  'values',
  'scripts',
  'parameters',
  'settings',
  'protocolConfig',
  'messageGroups',
] as const satisfies (keyof RequestState)[]

export type DraftFields = Pick<RequestState, (typeof DRAFT_FIELDS)[number]>

/** Knows whether a request differs from what was last saved. */
export interface DraftDirtyTracker {
  readonly dirty: boolean
  /** Looks at once, without waiting for a pause. */
  check: () => boolean
  /** What the request is now counts as saved. */
  save: () => void
  /** Puts back what was last saved. */
  discard: () => void
  /** The request's server or document has changed: what was saved goes along, since nobody has edited it. */
  changeSaved: (change: (saved: DraftFields) => Partial<DraftFields>) => void
}

const pause = 100

const useVersion = create(() => ({ version: 0 }))
const notify = () => useVersion.setState(({ version }) => ({ version: version + 1 }))

/** Draws the caller again whenever some request becomes unsaved or saved. */
export const useDraftTrackerVersion = (): number => useVersion((state) => state.version)

export const hasDraftChange = (state: DraftFields, before: DraftFields): boolean =>
  DRAFT_FIELDS.some((field) => state[field] !== before[field])

const fieldsOf = (state: DraftFields) =>
  Object.fromEntries(DRAFT_FIELDS.map((field) => [field, state[field]])) as unknown as DraftFields

/**
 * @param saved what the request was when it was last saved
 * @param document what its parameters refer to
 */
export function trackDraft(
  store: DebugSessionStore,
  saved: DraftFields,
  document?: () => OpenApiDocument,
): { tracker: DraftDirtyTracker; end: () => void } {
  /** A field that is still the same object has the same text: long bodies are written out only when they change. */
  const textsOf = (fields: DraftFields, before?: { fields: DraftFields; texts: string[] }): string[] =>
    DRAFT_FIELDS.map((field, index) => {
      if (before && before.fields[field] === fields[field]) return before.texts[index]!
      const said =
        field === 'values' ? enteredValues(fields.values, fields.parameters, document?.()) : fields[field]
      return JSON.stringify(said) ?? ''
    })

  let baseline = fieldsOf(saved)
  let savedTexts = textsOf(baseline)
  let seen = baseline
  let texts = savedTexts
  let dirty = false

  const setDirty = (next: boolean) => {
    if (next === dirty) return
    dirty = next
    notify()
  }
  const tracker: DraftDirtyTracker = {
    get dirty() {
      return dirty
    },
    check() {
      const now = fieldsOf(store.getState())
      texts = textsOf(now, { fields: seen, texts })
      seen = now
      setDirty(texts.some((text, index) => text !== savedTexts[index]))
      return dirty
    },
    save() {
      baseline = seen = fieldsOf(store.getState())
      savedTexts = texts = textsOf(baseline)
      setDirty(false)
    },
    discard() {
      store.setState(baseline)
      tracker.check()
    },
    changeSaved(change) {
      const changed = { ...baseline, ...change(baseline) }
      savedTexts = textsOf(changed, { fields: baseline, texts: savedTexts })
      baseline = changed
      tracker.check()
    },
  }

  tracker.check()
  let timer: ReturnType<typeof setTimeout> | undefined
  const unsubscribe = store.subscribe((state, before) => {
    if (!hasDraftChange(state, before)) return
    clearTimeout(timer)
    timer = setTimeout(tracker.check, pause)
  })
  const end = () => {
    unsubscribe()
    clearTimeout(timer)
    notify()
  }
  return { tracker, end }
}
