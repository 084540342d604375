import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../base/record'
import { hostname } from './page-server'

/** A browser offers to keep passwords, addresses and links to a text, and lists downloads; an application does not. */
const preferences = {
  download_bubble: { partial_view_enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  scroll_to_text_fragment_enabled: false,
}

/** The browser's own zoom. An empty record takes away what it did by itself before our page listened. */
const zoomed = (factor: number) =>
  factor === 1 ? {} : { x: { [hostname]: { zoom_level: Math.log(factor) / Math.log(1.2) } } }

/** Before its browser starts. */
export function writePreferences(profile: string, zoom = 1): void {
  const folder = join(profile, 'Default')
  const path = join(folder, 'Preferences')
  const draft = `${path}.korrindal`
  const partition = { per_host_zoom_levels: zoomed(zoom) }
  const next = within(readPreferences(path), { ...preferences, partition })
  mkdirSync(folder, { recursive: true })
  writeFileSync(draft, JSON.stringify(next))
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
