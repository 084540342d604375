import type { Operation, Operations } from './engine/operations'

export interface EditorEngine {
  /**
   * Runs an operation in the editors' worker. Answers undefined when a newer request for the same operation
   * has overtaken this one, or the engine was closed.
   */
  ask<Name extends Operation>(
    operation: Name,
    request: Parameters<Operations[Name]>[0],
  ): Promise<ReturnType<Operations[Name]> | undefined>
  close(): void
}

/** One per editor, so that editors don't overtake each other; all share one worker. */
export function openEditorEngine(): EditorEngine {
  throw new Error('Under construction')
}
