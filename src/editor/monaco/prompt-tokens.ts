import type { editor } from './monaco'

/** Not in the component's published types, but how all of its own features ask. */
interface WithTokenization {
  tokenization: { tokenizeIfCheap(line: number): void }
}

/** More lines than a key adds. */
const fewLines = 3

/**
 * Enter and the bracket keys go by the tokens of their line. Those come with the next frame, which for somebody who
 * types fast, or on a busy machine, is too late: the new line would stand in the wrong column.
 */
export const keepTokensPrompt = (model: editor.ITextModel) =>
  model.onDidChangeContent(({ changes, isFlush }) => {
    if (isFlush) return
    const { tokenization } = model as unknown as WithTokenization
    for (const { range, text } of changes) {
      const added = text.length < 1000 ? text.split('\n').length : 1
      for (let index = 0; index < Math.min(added, fewLines); index++) {
        const line = range.startLineNumber + index
        if (line <= model.getLineCount()) tokenization.tokenizeIfCheap(line)
      }
    }
  })
