import { inSteps, type Steps } from './steps'
import { partOf } from './text-change'

const pieceLength = 100_000

/**
 * A text as a blob, encoded in steps: a long one at once would hold up the page.
 *
 * @param write what stands in the blob for each piece
 */
export const textBlob = (text: string, write = (piece: string) => piece): Promise<Blob> =>
  inSteps(encode(text, write))

function* encode(text: string, write: (piece: string) => string): Steps<Blob> {
  const pieces: Blob[] = []
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = start + pieceLength
    // Half a character can't be encoded.
    if (/[\ud800-\udbff]/.test(partOf(text, end - 1, end))) end++
    pieces.push(new Blob([write(partOf(text, start, end))]))
    yield
  }
  return new Blob(pieces)
}

/**
 * The text of a blob as it was; `blob.text()` drops the sign at its start that tells the encoding.
 *
 * @param fatal fails for one that is no UTF-8; else what can't be read is replaced
 */
export const textInBlob = async (blob: Blob, fatal = false): Promise<string> =>
  new TextDecoder('utf-8', { ignoreBOM: true, fatal }).decode(new Uint8Array(await blob.arrayBuffer()))
