import { i18n } from '../../locales/i18n'
import { said } from '../../locales/said'
import { downloadText } from '../../platform/files/download'
import { sanitizeFileName } from '../../platform/files/file-name'
import type { ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'
import { writeReport } from './write-report'

export const reportFileName = ({ name }: ScenarioReport): string =>
  `${sanitizeFileName(name?.trim() || 'scenario')}-report.html`

/** What the checks have found comes in English. */
async function saidReport(report: ScenarioReport, language: ReportLanguage): Promise<ScenarioReport> {
  // Whoever writes it says that it is none.
  if (!Array.isArray(report.steps)) return report
  await i18n.loadLanguages(language)
  const say = (text?: string) => text && said(text, language)
  const steps = report.steps.map(({ assertions, ...step }) => ({
    ...step,
    ...(step.error && { error: said(step.error, language) }),
    ...(assertions && {
      assertions: assertions.map((each) => ({
        ...each,
        name: said(each.name, language),
        error: say(each.error),
        unchecked: say(each.unchecked),
      })),
    }),
  }))
  return { ...report, steps }
}

/** Saves it without a question. */
export async function downloadReport(report: ScenarioReport, language: ReportLanguage): Promise<void> {
  const page = await writeReport({ report: await saidReport(report, language), language })
  downloadText(reportFileName(report), page, 'text/html')
}
