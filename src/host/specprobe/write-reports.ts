/*
 * Puts a finished test report out in the formats asked for: as text in the log, as JSON and HTML
 * in a folder. Secrets are masked once at the start, and each format is made from that masked
 * report. JSON keeps the English text, while the log and the HTML pass through say.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { printable } from '../../base/printable'
import { buildScenarioReportHtml } from '../../scenario/model/report/report-html'
import { reportInWords } from '../../scenario/model/report/report-in-words'
import type { ReportLanguage } from '../../scenario/model/report/report-languages'
import { maskReport } from '../../scenario/model/run/mask-secrets'
import type { ReportStep, ScenarioReport } from '../../scenario/model/run/scenario-report'

/**
 * The list serves at run time and gives the type below. A new format needs its own branch in
 * writeReports, too.
 */
export const reportFormats = ['json', 'cli', 'html'] as const
export type ReportFormat = (typeof reportFormats)[number]

interface Order {
  formats: readonly ReportFormat[]
  folder: string
  /** What the job was given, wherever it stands in an answer. */
  secrets: string[]
  /** Of what people read. Programs read "json" in English. */
  language: ReportLanguage
  say: (text: string) => string
}

/** "cli" is what the job's log shows; the others become files. Whoever may see the job gets them all. */
export async function writeReports(
  tested: ScenarioReport,
  { formats, folder, secrets, language, say }: Order,
): Promise<void> {
  const report = maskReport(tested, secrets)
  if (formats.includes('cli')) console.log(inLog(printed(report), say))
  // Functions, so that a format nobody asked for is never built.
  const files = {
    json: () => `${JSON.stringify(report, null, 2)}\n`,
    html: () => buildScenarioReportHtml(reportInWords(report, say), language),
  }
  for (const format of ['json', 'html'] as const) {
    if (!formats.includes(format)) continue
    // With recursive set, a folder that exists already is no error, as when the second format
    // follows the first.
    await mkdir(folder, { recursive: true })
    const path = join(folder, `report.${format}`)
    await writeFile(path, files[format]())
    console.log(inLog(`Written: ${path}`, say))
  }
}

/** Line by line, for a text of any length. */
const inLog = (text: string, say: Order['say']): string => printable(text.split('\n').map(say).join('\n'))

const marks = { passed: '✓', failed: '✗', error: '✗', refused: '⊘', unchecked: '?', skipped: '-' }

/**
 * Still in English: inLog translates the finished text afterwards, and say gets to see one line at
 * a time.
 */
function printed({ name, steps, summary }: ScenarioReport): string {
  const { total, passed, failed, errors, refused = 0, unchecked = 0, skipped, durationMs } = summary
  // Steps in error count as failed: 2 failed and 1 in error read "3 failed". Zero refused or
  // unchecked leave a false that the filter drops, while "0 skipped" is a text and stays.
  const counts = [
    `${passed} passed`,
    `${failed + errors} failed`,
    refused > 0 && `${refused} refused`,
    unchecked > 0 && `${unchecked} unchecked`,
    `${skipped} skipped`,
  ]
  // For example "5 operations: 3 passed, 1 failed, 1 skipped (1.5 s)" after 1530 ms.
  const sum = `${total} operations: ${counts.filter(Boolean).join(', ')} (${(durationMs / 1000).toFixed(1)} s)`
  // A name with line breaks is drawn together into a single line.
  return [name.replace(/\s+/g, ' '), '', ...steps.flatMap(linesOf), '', sum, ''].join('\n')
}

function linesOf({ status, ref, response, error, notRunReason, assertions = [] }: ReportStep): string[] {
  // A passed assertion leaves false here, which the flatMap below drops; a reason of several lines
  // is indented on each of them.
  const reasons = [
    error ?? notRunReason,
    ...assertions.map((each) => !each.passed && `${each.name}: ${each.error}`),
    ...assertions.map((each) => each.unchecked && `${each.name}? ${each.unchecked}`),
  ]
  return [
    `${marks[status]} ${ref}${response ? `  ${response.status}` : ''}`,
    ...reasons.flatMap((reason) => (reason ? reason.split('\n').map((line) => `    ${line}`) : [])),
  ]
}
