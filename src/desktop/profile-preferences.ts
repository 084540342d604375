import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../base/record'

/** A browser offers to keep passwords, addresses and links to a text, and lists downloads; an application does not. */
const preferences = {
  download_bubble: { partial_view_enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  scroll_to_text_fragment_enabled: false,
  // Before our page listens the browser zooms by itself, and would do so for ever: our own zoom knows nothing of it.
  partition: { per_host_zoom_levels: {} },
}

/** Before its browser starts. */
export function writePreferences(profile: string): void {
  const folder = join(profile, 'Default')
  const path = join(folder, 'Preferences')
  const draft = `${path}.korrindal`
  mkdirSync(folder, { recursive: true })
  writeFileSync(draft, JSON.stringify(within(readPreferences(path), preferences)))
  renameSync(draft, path)
}

function readPreferences(path: string): Record<string, unknown> {
  try {
    const known: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isRecord(known) ? known : {}
  } catch {
    // None yet, or damaged: the browser would begin anew, too.
    return {}
  }
}

/** An empty record clears what was there. */
function within(known: Record<string, unknown>, own: Record<string, unknown>): Record<string, unknown> {
  const next = { ...known }
  for (const [name, value] of Object.entries(own)) {
    const before = known[name]
    const hasParts = isRecord(value) && Object.keys(value).length > 0
    next[name] = hasParts ? within(isRecord(before) ? before : {}, value) : value
  }
  return next
}
