import { inTime } from '../in-time'

const longestMs = 50

/** Whether a text matches a document's pattern. One that takes too long, or is none, is taken to match. */
export function textMatches(pattern: string, text: string): boolean {
  try {
    return inTime(() => new RegExp(pattern, 'u').test(text), longestMs)
  } catch {
    return true
  }
}
