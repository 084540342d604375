import { quoteLargeIntegers } from '../../../base/large-integers'
import { tryJson } from '../../../base/try-json'
import { writtenValue } from '../written-value'
import type { ReportHeaders, ReportResponse } from './scenario-report'

/** Of a whole body; the answer beside it has all of it. */
export const longestEvidence = 10_000

/** The whole body as it came. */
export const textOf = ({ text, body }: ReportResponse): string => text ?? writtenValue(body)

/** What the body holds. */
export const bodyOf = ({ text, body }: ReportResponse): unknown =>
  body ?? (text === undefined ? undefined : bodyValue(text))

/** What a text holds where it is JSON, ids with all their digits; else the text itself. */
export function bodyValue(text: string): unknown {
  const value = tryJson(quoteLargeIntegers(text))
  return value === undefined ? text : value
}

export function headerOf(headers: ReportHeaders = {}, name: string): string | undefined {
  const found = Object.entries(headers).find(([key]) => key.toLowerCase() === name.toLowerCase())
  return found && [found[1]].flat().join(', ')
}
