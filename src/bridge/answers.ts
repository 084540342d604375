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

/** Lets a caller read a field before it has looked at `success`. */
type Absent<Fields> = string extends keyof Fields ? unknown : { [Name in keyof Fields]?: undefined }

export type TextMap = Record<string, string>

/** Records that belong to one service alone and pass through the bridge unread. */
export type Opaque = JsonObject
