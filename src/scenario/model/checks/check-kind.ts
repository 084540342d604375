import type { ValueFor } from '../../../base/names-in-braces'
import type { JsonObject } from '../../../base/record'
import type { Translate } from '../../../request/model/translate'
import type { AssertionEvidence, ReportResponse } from '../run/scenario-report'

/** All that the application knows of one kind of check. Its name is its key in `check-kinds.ts`. */
export interface CheckKind<Operands extends object> {
  /** What a model or an agent has written, as the runner takes it; nothing where that could not be checked. */
  read: (written: JsonObject) => Operands | undefined
  /** Texts may hold {{name}}. Fails where nothing can be compared. */
  compare: (operands: Operands, answer: CheckedAnswer, valueFor: ValueFor) => Comparison
  /** What it is called unless somebody has given it a name. */
  nameOf: (operands: Operands, t: Translate) => string
  /** How a model is shown it: an example, and what must be said of it. */
  example: string
  /** What an agent can write, as schemas by name. The first one it can't do without. */
  members: { [Name in keyof Operands]-?: JsonObject }
}

export interface CheckedAnswer {
  response: ReportResponse
  durationMs?: number
}

export interface Comparison extends Omit<AssertionEvidence, 'kind'> {
  passed: boolean
  /** What a person is told in place of both values. */
  problem?: string
}
