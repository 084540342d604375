import { clipped } from '../../base/clipped'
import type { History } from '../../chat/model/history'

/** How much of each thing a request tells, in characters. */
export interface Room {
  /** Of the document. */
  spec: number
  /** Of the operation that is worked on, with all that it refers to. */
  target: number
  /** Of the files that were sent with earlier messages. */
  files: number
  /** Of the proposals that wait. */
  waiting: number
  history: (history: History) => History
  /** How many tools are described that only some questions need. */
  tools: number
  /** Whether there is room for more than changes of a document that speaks HTTP, and questions about it. */
  isUsual: boolean
}

export const usualRoom: Room = {
  // Whoever asks on about a file means all of it.
  spec: 60_000,
  target: 36_000,
  files: 204_800,
  waiting: 12_000,
  tools: 6,
  isUsual: true,
  history: (history) => history,
}

const fewTurns = 4

/** For a model that has refused a request as too long: all that a small change needs. */
export const smallRoom: Room = {
  spec: 5000,
  target: 5000,
  files: 5000,
  waiting: 2500,
  tools: 2,
  isUsual: false,
  history: ({ turns }) => ({
    summary: '',
    turns: turns.slice(-fewTurns).map((turn) => ({ ...turn, content: clipped(turn.content, 600) })),
  }),
}
