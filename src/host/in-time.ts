import { createContext, Script } from 'node:vm'

const script = new Script('work()')
/** Made once: that takes longer than most of the work. */
const place = createContext({ work: undefined })

/** Does work that a document or a server can make as long as it likes, such as looking for a pattern. Fails when it lasts. */
export function inTime<Result>(work: () => Result, ms: number): Result {
  Object.assign(place, { work })
  return script.runInContext(place, { timeout: ms }) as Result
}
