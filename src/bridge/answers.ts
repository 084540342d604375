import type { JsonObject } from '../base/record'

export interface Failure {
  success: false
  /** One readable sentence; the page shows it as it stands. */
  error: string
  code?: string
  canceled?: boolean
}

/** What nearly every request answers: a failure is an answer too, never a thrown error. */
export type Answer<Fields = unknown> =
  | ({ success: true; error?: undefined; code?: undefined; canceled?: boolean } & Fields)
  | (Failure & Absent<Fields>)

/** The answer of the host, or its failure as an exception; `problem` speaks for a failure without words. */
export function granted<Fields>(
  answer: Answer<Fields>,
  problem?: string,
): { success: true; canceled?: boolean } & Fields {
  if (!answer.success) throw new Error(answer.error || problem)
  return answer
}

/** Lets a caller read a field before it has looked at `success`. */
type Absent<Fields> = string extends keyof Fields ? unknown : { [Name in keyof Fields]?: undefined }

export type TextMap = Record<string, string>

/** Records that belong to one service alone and pass through the bridge unread. */
export type Opaque = JsonObject
