import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { onFarewell } from '../last-writes'
import type { AppSettings } from './app-settings'
import { isValidProxyUrl } from './forms/proxy-url'
import type { SettingsSectionProps } from './forms/settings-controls'
import { useAppSettingsStore } from './settings-store'

export type SaveStatus = 'idle' | 'saving' | 'saved' | 'error'

const saveDelayMs = 450
const store = useAppSettingsStore

/**
 * The settings as the user edits them. They save themselves a moment after the last change, and at once when the
 * form goes; `onLost` hears when that last save fails. While the proxy's address is wrong nothing is saved.
 */
export function useSettingsDraft(
  onLost: (error: unknown) => void,
): SettingsSectionProps & { status: SaveStatus } {
  const stored = store((state) => state.settings)
  /** Null while there is nothing to save; the form then follows the store. */
  const [draft, setDraft] = useState<AppSettings | null>(null)
  const [status, setStatus] = useState<SaveStatus>('idle')
  const waiting = useRef<AppSettings>(null)

  async function saveWaiting() {
    const settings = waiting.current
    waiting.current = null
    if (!settings) return
    try {
      await store.getState().save(settings)
    } catch (error) {
      // The next change, or the end of the form, tries again.
      waiting.current ??= settings
      throw error
    }
  }

  useEffect(() => {
    if (!draft) return
    const saves = isValidProxyUrl(draft.proxy)
    waiting.current = saves ? draft : null
    setStatus(saves ? 'saving' : 'idle')
    if (!saves) return

    let newest = true
    const timer = setTimeout(async () => {
      const saved = await saveWaiting().then(
        () => true,
        () => false,
      )
      if (!newest) return
      setStatus(saved ? 'saved' : 'error')
      if (saved) setDraft(null)
    }, saveDelayMs)
    return () => {
      newest = false
      clearTimeout(timer)
    }
  }, [draft])

  const lose = useEffectEvent(onLost)
  useEffect(() => {
    const forget = onFarewell(saveWaiting)
    return () => {
      forget()
      saveWaiting().catch((error) => lose(error))
    }
  }, [])

  const change = (next: (before: AppSettings) => AppSettings) =>
    setDraft((before) => next(before ?? store.getState().settings))

  return {
    status,
    settings: draft ?? stored,
    update: (patch) => change((before) => ({ ...before, ...patch })),
    updateNested: (key, patch) => change((before) => ({ ...before, [key]: { ...before[key], ...patch } })),
  }
}
