import { settingsService } from '../../platform/settings/settings-service'
import { useAppSettingsStore } from '../../platform/settings/settings-store'
import { ownSettings, type RunnerSettings, runnerSettingsFrom } from '../../request/model/runner-settings'
import type { DebugSessionStore } from './debug-session-store'
import type { DraftDirtyTracker } from './draft-tracker'

/** What the application's settings say to every request. */
export const sharedSettings = (): RunnerSettings => runnerSettingsFrom(settingsService.getSettings())

/** Whatever nobody has set for the request alone changes with the application's settings. Answers how to stop. */
export function followSettings(store: DebugSessionStore, { changeSaved }: DraftDirtyTracker): () => void {
  let before = sharedSettings()
  return useAppSettingsStore.subscribe(() => {
    const [old, now] = [before, sharedSettings()]
    before = now
    if (Object.keys(ownSettings(now, old)).length === 0) return
    const change = ({ settings }: { settings: RunnerSettings }) => ({
      settings: { ...now, ...ownSettings(settings, old) },
    })
    store.setState(change)
    changeSaved(change)
  })
}
