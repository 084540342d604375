import { isFilled, isRecord, isText } from '../../base/record'
import { tryJson } from '../../base/try-json'

export const assessments = ['confirmed', 'false_positive', 'uncertain'] as const
export type Assessment = (typeof assessments)[number]

/** What an agent says of one finding. It is kept as it came: only these fields are certain. */
export interface AgentReportResult {
  id: string
  assessment: Assessment
  reason: string
  changedFiles?: unknown
  tests?: unknown[]
}

const longestReport = 1_000_000
const longestReason = 10_000

export const isAssessment = (value: unknown): value is Assessment =>
  (assessments as readonly unknown[]).includes(value)

/**
 * Takes a report as a whole or not at all.
 *
 * @param findingsOf ids of the findings that were handed out with a revision of the code; none for an unknown one
 */
export function acceptAgentReport(
  text: string,
  findingsOf: (revision: string) => readonly string[],
): AgentReportResult[] {
  const report = text.length > longestReport ? undefined : jsonIn(text)
  const open = new Set(isRecord(report) && isText(report.revision) ? findingsOf(report.revision) : [])
  const isResult = (result: unknown): result is AgentReportResult =>
    isRecord(result) &&
    isText(result.id) &&
    // Each finding once.
    open.delete(result.id) &&
    isAssessment(result.assessment) &&
    isFilled(result.reason) &&
    result.reason.length <= longestReason &&
    (result.tests === undefined || Array.isArray(result.tests))
  if (
    !isRecord(report) ||
    !Array.isArray(report.results) ||
    report.results.length === 0 ||
    !report.results.every(isResult)
  ) {
    throw new Error('Invalid report')
  }
  return report.results
}

/** Agents like to put it into a fence, and to add a word. */
const jsonIn = (text: string): unknown =>
  tryJson(text) ?? tryJson(/^```\w*\n(.*)\n```/ms.exec(text)?.[1] ?? '')
