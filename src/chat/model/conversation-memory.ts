import { clipped } from '../../base/clipped'
import type { ConversationMemory } from './chat-session'

export type Turn = ConversationMemory['turns'][number]

/** Makes one text of the summary so far and what is to be added to it. */
export type Summarize = (ask: { priorSummary: string; transcript: string }) => Promise<string>

const mostTurns = 20
const keptTurns = 12
export const longestTurn = 3500
const longestSummary = 6000

export const withTurn = ({ summary, turns }: ConversationMemory, turn: Turn): ConversationMemory => ({
  summary,
  turns: [...turns, turn],
})

export const createEmptyMemory = (): ConversationMemory => ({ summary: '', turns: [] })

/** What goes out word by word: the last turns and the new message. */
export const historyWindow = ({ turns }: ConversationMemory, userMessage: string): Turn[] => [
  ...turns
    .slice(-keptTurns)
    .map(({ role, content }) => ({ role, content: clipped(content.trim(), longestTurn) })),
  { role: 'user', content: userMessage },
]

/** Folds old turns into the summary once there are too many. */
export async function compactMemory(
  memory: ConversationMemory,
  summarize: Summarize,
): Promise<{ memory: ConversationMemory; compacted: boolean }> {
  const { summary, turns } = memory
  if (turns.length <= mostTurns) return { memory, compacted: false }
  const transcript = turns
    .slice(0, -keptTurns)
    .map(({ role, content }) => `${role === 'user' ? 'User' : 'Assistant'}: ${content}`)
    .join('\n')
  const folded = await summarize({ priorSummary: summary, transcript }).catch(() =>
    summary ? `${summary}\n${transcript}` : transcript,
  )
  return {
    memory: { summary: clipped(folded.trim(), longestSummary), turns: turns.slice(-keptTurns) },
    compacted: true,
  }
}
