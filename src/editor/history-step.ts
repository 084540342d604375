import type { TextEdit } from './engine/text-range'

/** One text that took the place of another. */
export interface Exchange {
  start: number
  removed: string
  inserted: string
}

/** What was done beside the text, such as deleting a request that is kept there. */
export interface Beside {
  /** What it was done to. */
  name: string
  undo(): void
  redo(): void
}

export interface Step {
  /** In the order of the text and apart from each other, with their places in the text that came out. */
  exchanges: readonly Exchange[]
  /** What was selected before and after, as only an editor knows it. */
  selections?: readonly [before: unknown, after: unknown]
  /** One undo takes it back together with the step before. */
  isContinued?: boolean
  beside?: Beside
  /** Called when nothing more is typed into it. */
  close?(): void
}

/** What a step does to the text before it. */
export function editsOf(exchanges: readonly Exchange[]): TextEdit[] {
  let growth = 0
  return exchanges.map(({ start, removed, inserted }) => {
    const offset = start - growth
    growth += inserted.length - removed.length
    return { offset, length: removed.length, content: inserted }
  })
}
