import { downloadText } from '../../platform/files/download'
import { sanitizeFileName } from '../../platform/files/file-name'
import type { ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'
import { writeReport } from './write-report'

export const reportFileName = ({ name }: ScenarioReport): string =>
  `${sanitizeFileName(name?.trim() || 'scenario')}-report.html`

/** Saves it without a question. */
export async function downloadReport(report: ScenarioReport, language: ReportLanguage): Promise<void> {
  downloadText(reportFileName(report), await writeReport({ report, language }), 'text/html')
}
