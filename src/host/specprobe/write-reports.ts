import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { buildScenarioReportHtml } from '../../scenario/model/report/report-html'
import { maskReport } from '../../scenario/model/run/mask-secrets'
import type { ReportStep, ScenarioReport } from '../../scenario/model/run/scenario-report'

export const reportFormats = ['json', 'cli', 'html'] as const
export type ReportFormat = (typeof reportFormats)[number]

/**
 * "cli" is what the job's log shows; the others become files. Whoever may see the job gets them all.
 *
 * @param secrets what the job was given, wherever it stands in an answer
 */
export async function writeReports(
  tested: ScenarioReport,
  { formats, folder, secrets }: { formats: readonly ReportFormat[]; folder: string; secrets: string[] },
): Promise<void> {
  const report = maskReport(tested, secrets)
  if (formats.includes('cli')) console.log(printed(report))
  const files = {
    json: () => `${JSON.stringify(report, null, 2)}\n`,
    html: () => buildScenarioReportHtml(report),
  }
  for (const format of ['json', 'html'] as const) {
    if (!formats.includes(format)) continue
    await mkdir(folder, { recursive: true })
    const path = join(folder, `report.${format}`)
    await writeFile(path, files[format]())
    console.log(`Written: ${path}`)
  }
}

const marks = { passed: '✓', failed: '✗', error: '✗', skipped: '-' }

function printed({ name, steps, summary }: ScenarioReport): string {
  const { total, passed, failed, errors, skipped, durationMs } = summary
  const sum = `${total} operations: ${passed} passed, ${failed + errors} failed, ${skipped} skipped (${(durationMs / 1000).toFixed(1)} s)`
  return [name, '', ...steps.flatMap(linesOf), '', sum, ''].join('\n')
}

function linesOf({ status, ref, response, error, notRunReason, assertions = [] }: ReportStep): string[] {
  const reasons = [
    error ?? notRunReason,
    ...assertions.map((each) => !each.passed && `${each.name}: ${each.error}`),
  ]
  return [
    `${marks[status]} ${ref}${response ? `  ${response.status}` : ''}`,
    ...reasons.flatMap((reason) => (reason ? reason.split('\n').map((line) => `    ${line}`) : [])),
  ]
}
