import { clipped } from '../../base/clipped'
import type { ConversationMemory } from './chat-session'
import { isOwnRequest, ownMark } from './own-requests'

export type Turn = ConversationMemory['turns'][number]

/** Makes one text of the summary so far and what is to be added to it. */
export type Summarize = (ask: { priorSummary: string; transcript: string }) => Promise<string>

const mostTurns = 20
const keptTurns = 12
export const longestTurn = 3500
/** Of a turn before the last ones. */
const longestOldTurn = 700
const longestSummary = 6000
/** Of a turn that nobody has summed up. */
const longestFoldedTurn = 400

export const withTurn = ({ summary, turns }: ConversationMemory, turn: Turn): ConversationMemory => ({
  summary,
  turns: [...turns, turn],
})

export const createEmptyMemory = (): ConversationMemory => ({ summary: '', turns: [] })

/** What goes out with the new message: all that no summary holds, the last turns word by word. */
export const historyWindow = ({ turns }: ConversationMemory, userMessage: string): Turn[] => [
  ...turns.map(({ role, content }, index) => {
    const isOld = index < turns.length - keptTurns
    return { role, content: clipped(content.trim(), isOld ? longestOldTurn : longestTurn) }
  }),
  { role: 'user', content: isOwnRequest(userMessage) ? `${ownMark} ${userMessage}` : userMessage },
]

/** Folds old turns into the summary once there are too many. */
export async function compactMemory(
  memory: ConversationMemory,
  summarize: Summarize,
): Promise<{ memory: ConversationMemory; compacted: boolean }> {
  const { summary, turns } = memory
  if (turns.length <= mostTurns) return { memory, compacted: false }
  const transcript = (longest: number) =>
    turns
      .slice(0, -keptTurns)
      .map(({ role, content }) => `${role === 'user' ? 'User' : 'Assistant'}: ${clipped(content, longest)}`)
      .join('\n')
  const folded = await summarize({ priorSummary: summary, transcript: transcript(longestTurn) }).catch(() =>
    // What people say is short; one long proposal would take the room of all that they have said.
    [summary, transcript(longestFoldedTurn)].filter(Boolean).join('\n'),
  )
  return {
    memory: { summary: clipped(folded.trim(), longestSummary), turns: turns.slice(-keptTurns) },
    compacted: true,
  }
}
