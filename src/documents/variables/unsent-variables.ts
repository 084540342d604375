import { newId } from '../../base/id'
import type { EnvironmentProfile, Variable } from '../../request/model/variables'

// What the host has not confirmed yet lies in this browser: the page may close, or its host end, while the line is down.

const prefix = 'korrindal.unsent-variables.'
/** Two data folders may share a browser, and neither can read what the other's page has left. */
const ownKey = prefix + newId()

interface Stored {
  state: { servers: EnvironmentProfile[]; variables: Variable[] }
}
interface Unsent {
  /** What the host had then. */
  before: string | null
  text: string
}

export function keepUnsent(unsent: Unsent): void {
  try {
    localStorage.setItem(ownKey, JSON.stringify(unsent))
  } catch (error) {
    console.error('[variables] this browser keeps nothing:', error)
  }
}

export const forgetUnsent = (key = ownKey): void => localStorage.removeItem(key)

/** What pages that are gone have left here: by its key, and as it was to be. */
export function unsentVariables(): Map<string, Unsent> {
  const found = new Map<string, Unsent>()
  for (let index = 0; index < localStorage.length; index++) {
    const key = localStorage.key(index)!
    const text = key.startsWith(prefix) && localStorage.getItem(key)
    if (text) found.set(key, JSON.parse(text))
  }
  return found
}

/** The stored text with the changes of one that never arrived. Another page may have changed it since. */
export function withUnsent(stored: string | null, { before, text }: Unsent): string {
  if (stored === before || stored === null) return text
  const [theirs, old, mine] = [stored, before ?? '{}', text].map((each) => JSON.parse(each) as Stored)
  const state = {
    ...theirs!.state,
    servers: merged(theirs!.state.servers, old!.state?.servers, mine!.state.servers),
    variables: merged(theirs!.state.variables, old!.state?.variables, mine!.state.variables),
  }
  return JSON.stringify({ ...theirs, state })
}

function merged<Item extends { id: string }>(theirs: Item[], old: Item[] = [], mine: Item[]): Item[] {
  const before = new Set(old.map((item) => JSON.stringify(item)))
  const changed = new Map(
    mine.filter((item) => !before.has(JSON.stringify(item))).map((item) => [item.id, item]),
  )
  const kept = theirs.map((item) => changed.get(item.id) ?? item)
  return [...kept, ...[...changed.values()].filter(({ id }) => theirs.every((item) => item.id !== id))]
}
