import { clipped } from '../../base/clipped'
import type { ConversationMemory } from './chat-session'
import { isOwnRequest, ownMark } from './own-requests'

export type Turn = ConversationMemory['turns'][number]

const mostTurns = 20
const keptTurns = 12
export const longestTurn = 3500
/** Of a turn before the last ones. */
const longestOldTurn = 700
const longestSummary = 6000
/** What people say is short; one long proposal would take the room of all that they have said. */
const longestFoldedTurn = 400

/** Once there are too many turns, the old ones are folded into the summary. */
export function withTurns(memory: ConversationMemory, ...added: Turn[]): ConversationMemory {
  const turns = [...memory.turns, ...added]
  if (turns.length <= mostTurns) return { ...memory, turns }
  const folded = turns
    .slice(0, -keptTurns)
    .map(
      ({ role, content }) =>
        `${role === 'user' ? 'User' : 'Assistant'}: ${clipped(content, longestFoldedTurn)}`,
    )
  const summary = [memory.summary, ...folded].filter(Boolean).join('\n')
  return { summary: clipped(summary, longestSummary), turns: turns.slice(-keptTurns) }
}

/** What goes out with the new message: all that no summary holds, the last turns word by word. */
export const historyWindow = ({ turns }: ConversationMemory, userMessage: string): Turn[] => [
  ...turns.map(({ role, content }, index) => {
    const isOld = index < turns.length - keptTurns
    return { role, content: clipped(content.trim(), isOld ? longestOldTurn : longestTurn) }
  }),
  { role: 'user', content: isOwnRequest(userMessage) ? `${ownMark} ${userMessage}` : userMessage },
]
