import { closeDebugSession, leaveDebugSession } from '../session/session-registry'
import { sessionKeyOf } from '../session/session-target'
import type { OpenTabs } from './open-tabs'
import { tabTarget } from './tab-target'

/** Ends the sessions of tabs that were closed; a preview that made place for the next one is only left. */
export function endSessions(documentId: string, before: OpenTabs, after: OpenTabs): void {
  const stays = new Set(after.tabs.map(({ id }) => id))
  for (const tab of before.tabs) {
    if (tab.mode !== 'test' || stays.has(tab.id)) continue
    const end =
      tab.preview && after.tabs.length === before.tabs.length ? leaveDebugSession : closeDebugSession
    end(sessionKeyOf(tabTarget(documentId, tab)))
  }
}
