import { createContext, Script } from 'node:vm'

const longestMs = 50
const test = new Script('new RegExp(pattern, "u").test(text)')
const place = createContext({ pattern: '', text: '' })

/** Whether a text matches a document's pattern. One that takes too long, or is none, is taken to match. */
export function textMatches(pattern: string, text: string): boolean {
  Object.assign(place, { pattern, text })
  try {
    return test.runInContext(place, { timeout: longestMs }) === true
  } catch {
    return true
  }
}
