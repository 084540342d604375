import { startOf } from '../../base/clipped'
import type { ReportStep } from '../../scenario/model/run/scenario-report'

/** Characters of answers that a report holds: those of a plan with the most steps, each with the largest answer. */
const mostText = 24 * 2 * 1024 * 1024
const leastText = 4000

/** Keeps a run with thousands of large answers from using up the memory. */
export class BodyRoom {
  #left = mostText

  /** The execution as the report can hold it: once the room is used up, with the beginning of its answer. */
  fit(execution: ReportStep): ReportStep {
    const { response } = execution
    const text = response?.text ?? ''
    if (!response || text.length <= Math.max(this.#left, leastText)) {
      this.#left -= text.length
      return execution
    }
    const { events: _, ...others } = response
    const kept = `${startOf(text, leastText)}… [${text.length} characters in all; the report had no more room]`
    return { ...execution, response: { ...others, body: kept, text: kept } }
  }
}
