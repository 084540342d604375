import type { ChatEndpoint } from './chat-endpoints'

/** An "@" that somebody types after: where it stands, and what follows it up to the caret. */
export interface Mention {
  start: number
  query: string
}

export function findMention(text: string, caret: number): Mention | null {
  const found = /(?:^|\s)@([^\s@]*)$/.exec(text.slice(0, caret))
  return found && { start: caret - found[1]!.length - 1, query: found[1]! }
}

const mostItems = 8

export function matchingEndpoints(endpoints: readonly ChatEndpoint[], query: string): ChatEndpoint[] {
  const wanted = query.trim().toLowerCase()
  const found: ChatEndpoint[] = []
  for (const endpoint of endpoints) {
    const { method, path, summary = '' } = endpoint
    if (`${method} ${path} ${summary}`.toLowerCase().includes(wanted)) found.push(endpoint)
    if (found.length === mostItems) break
  }
  return found
}
