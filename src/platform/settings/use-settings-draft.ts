import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { sameValue } from '../../openapi/text/same-value'
import { formKeeper } from '../form-keeper'
import { onFarewell } from '../last-writes'
import type { AppSettings } from './app-settings'
import { isValidProxyUrl } from './forms/proxy-url'
import type { SettingsSectionProps } from './forms/settings-controls'
import { rebase, storable, useAppSettingsStore } from './settings-store'

export type SaveStatus = 'idle' | 'saving' | 'saved' | 'error'

const saveDelayMs = 450
const store = useAppSettingsStore

/** What was edited and is not saved yet, and what it began with. */
interface Unsaved {
  shown: AppSettings
  wanted: AppSettings
}

const keptAs = 'settings'

/**
 * The settings as the user edits them. They save themselves a moment after the last change, and at once when the
 * form goes; `onLost` hears when that last save fails. A proxy whose address is wrong waits, alone, and the form begins
 * with it the next time.
 */
export function useSettingsDraft(
  onLost: (error: unknown) => void,
): SettingsSectionProps & { status: SaveStatus } {
  const stored = store((state) => state.settings)
  /** Null while there is nothing to save; the form then follows the store. */
  const [draft, setDraft] = useState<Unsaved | null>(null)
  const [status, setStatus] = useState<SaveStatus>('idle')
  const waiting = useRef<Unsaved>(null)
  const latest = useRef<Unsaved>(null)

  async function saveWaiting() {
    const unsaved = waiting.current
    waiting.current = null
    if (!unsaved) return
    const { shown, wanted } = unsaved
    try {
      await store.getState().save(rebase(store.getState().settings, shown, wanted))
    } catch (error) {
      // The next change, or the end of the form, tries again.
      waiting.current ??= unsaved
      throw error
    }
    if (latest.current === unsaved) formKeeper.keep(keptAs, undefined)
  }

  useEffect(() => {
    latest.current = draft
    if (!draft) return
    formKeeper.keep(keptAs, { shown: storable(draft.shown), wanted: storable(draft.wanted) })
    const isWhole = isValidProxyUrl(draft.wanted.proxy)
    const ready = isWhole ? draft : { ...draft, wanted: { ...draft.wanted, proxy: draft.shown.proxy } }
    const saves = isWhole || !sameValue(ready.wanted, ready.shown)
    waiting.current = saves ? ready : null
    setStatus((before) => (saves ? 'saving' : before === 'saving' ? 'idle' : before))
    if (!saves) return

    let newest = true
    const timer = setTimeout(async () => {
      const saved = await saveWaiting().then(
        () => true,
        () => false,
      )
      if (!newest) return
      setStatus(saved ? 'saved' : 'error')
      if (saved) setDraft(isWhole ? null : { shown: ready.wanted, wanted: draft.wanted })
    }, saveDelayMs)
    return () => {
      newest = false
      clearTimeout(timer)
    }
  }, [draft])

  const change = (next: (before: AppSettings) => AppSettings) =>
    setDraft((before) => {
      const { settings } = store.getState()
      return { shown: before?.shown ?? settings, wanted: next(before?.wanted ?? settings) }
    })

  const lose = useEffectEvent(onLost)
  useEffect(() => {
    let isOver = false
    formKeeper.read(keptAs).then(
      (kept) => {
        const { shown, wanted } = (kept ?? {}) as Partial<Unsaved>
        if (shown && wanted && !isOver) change((now) => rebase(now, shown, wanted))
      },
      () => {},
    )
    const forget = onFarewell(saveWaiting)
    return () => {
      isOver = true
      forget()
      saveWaiting().catch((error) => lose(error))
    }
  }, [])

  return {
    status,
    settings: draft?.wanted ?? stored,
    update: (patch) => change((before) => ({ ...before, ...patch })),
    updateNested: (key, patch) => change((before) => ({ ...before, [key]: { ...before[key], ...patch } })),
  }
}
