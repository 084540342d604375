import type { Refusal } from './refusal'

/** As a header says it: of several documented kinds of body this is the one whose content can be checked. */
export const judgedKinds = 'application/json, */*;q=0.5'

/** In bytes: of a longer one nobody says whether it is right. */
export const longestAnswer = 20_000_000

/** How long a server may take for an answer. */
export const patienceMs = 30_000

/** Of a stream without an end so much is enough. */
export const streamMs = 5_000
export const mostTestEvents = 20

/**
 * What an answer tells of its server: "refused" where the request never counted, so that nobody knows whether it works,
 * and "unchecked" where something could not be judged.
 */
export type Verdict = 'passed' | 'failed' | 'refused' | 'unchecked'

/** One thing that was looked at. */
export interface Finding {
  name: string
  passed: boolean
  /** What is wrong. */
  problems?: string[]
  /** What nobody here can judge. */
  unchecked?: string[]
  /** That is so because the document itself is wrong, and its author can mend it. */
  isFlawed?: boolean
}

/** The name of the one that says whether an answer is documented at all. */
export const statusFinding = 'status is documented'

export const finding = (
  name: string,
  problems: string[] = [],
  unchecked: string[] = [],
  isFlawed = false,
): Finding => ({
  name,
  passed: problems.length === 0,
  ...(problems.length > 0 && { problems }),
  ...(unchecked.length > 0 && { unchecked, ...(isFlawed && { isFlawed }) }),
})

export interface Judgement {
  findings: readonly Finding[]
  refusal?: Refusal
}

export function verdictOf({ findings, refusal }: Judgement): Verdict {
  if (refusal?.isFault || findings.some(({ passed }) => !passed)) return 'failed'
  if (refusal) return 'refused'
  return findings.some(({ unchecked }) => unchecked) ? 'unchecked' : 'passed'
}
