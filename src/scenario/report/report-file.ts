import { i18n } from '../../locales/i18n'
import { said } from '../../locales/said'
import { downloadText } from '../../platform/files/download'
import { sanitizeFileName } from '../../platform/files/file-name'
import { reportInWords } from '../model/report/report-in-words'
import type { ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'
import { shownReason } from '../model/run/shown-line'
import { writeReport } from './write-report'

export const reportFileName = ({ name }: ScenarioReport): string =>
  `${sanitizeFileName(name?.trim() || 'scenario')}-report.html`

/** What the checks have found comes in English. */
async function saidReport(report: ScenarioReport, language: ReportLanguage): Promise<ScenarioReport> {
  // Whoever writes it says that it is none.
  if (!Array.isArray(report.steps)) return report
  await i18n.loadLanguages(language)
  const t = i18n.getFixedT(language)
  return reportInWords(report, (text) => said(shownReason(text, t), language))
}

/** Saves it without a question, unless nobody wants it any more by then. */
export async function downloadReport(
  report: ScenarioReport,
  language: ReportLanguage,
  isWanted = () => true,
): Promise<void> {
  const page = await writeReport({ report: await saidReport(report, language), language })
  if (isWanted()) downloadText(reportFileName(report), page, 'text/html')
}
