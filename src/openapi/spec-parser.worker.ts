import { parseSpecCached } from './parse-spec'

export interface SpecParserAnswer {
  /** Null when the text can't be parsed. */
  document: unknown
}

self.onmessage = ({ data }: MessageEvent<{ text: string }>) => {
  const answer: SpecParserAnswer = { document: null }
  try {
    answer.document = parseSpecCached(data.text)
  } catch {
    // The editor shows what is wrong with the text.
  }
  self.postMessage(answer)
}
