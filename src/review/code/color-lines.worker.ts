import { type CodeToken, tokenPieces } from '../../ui-kit/highlight/highlighter'

export type ColorJob = { id: number; code: string; language: string } | { id: number; canceled: true }

export interface ColoredPiece {
  id: number
  lines: CodeToken[][]
  /** Nothing follows. */
  isLast: boolean
}

const post = (piece: ColoredPiece) => globalThis.postMessage(piece)
const canceled = new Set<number>()

/** Several texts take turns, so that a long one keeps no short one waiting. */
globalThis.onmessage = async ({ data }: MessageEvent<ColorJob>) => {
  const { id } = data
  if ('canceled' in data) {
    canceled.add(id)
    return
  }
  try {
    for await (const lines of tokenPieces(data.code, data.language)) {
      if (canceled.delete(id)) return
      post({ id, lines, isLast: false })
      await new Promise((resolve) => setTimeout(resolve))
    }
  } catch {
    // What has no colours is readable all the same.
  }
  post({ id, lines: [], isLast: true })
}
