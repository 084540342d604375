import { downloadText } from '../../platform/files/download'
import { sanitizeFileName } from '../../platform/files/file-name'
import { buildScenarioReportHtml } from '../model/report/report-html'
import type { ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'

export interface ReportFile {
  filename: string
  mimeType: 'text/html'
  content: string
}

/** The report as a page that needs nothing else. Fails when what it was given is no report. */
export const buildReportFile = (report: ScenarioReport, language: ReportLanguage): ReportFile => ({
  filename: `${sanitizeFileName(report.name?.trim() || 'scenario')}-report.html`,
  mimeType: 'text/html',
  content: buildScenarioReportHtml(report, language),
})

/** Saves it without a question. */
export function downloadReport(report: ScenarioReport, language: ReportLanguage): void {
  const { filename, content, mimeType } = buildReportFile(report, language)
  downloadText(filename, content, mimeType)
}
