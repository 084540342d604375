import { create } from 'zustand'
import { i18n } from '../../locales/i18n'
import { normalizeLocale } from '../../locales/supported-locales'
import { isReportLanguage, type ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'

/** The dialog that saves a report as a page; the workspace page shows it while there is a report. */
export interface ReportExportStore {
  report: ScenarioReport | null
  /** The language that it proposes. */
  language: ReportLanguage
  /** `preferred` is any language tag, or "auto" for that of the interface. */
  openExport: (report: ScenarioReport, preferred?: string) => void
  close: () => void
}

export const useReportExportStore = create<ReportExportStore>()((set) => ({
  report: null,
  language: 'en-US',
  openExport: (report, preferred) => set({ report, language: resolveReportLanguage(preferred) }),
  close: () => set({ report: null }),
}))

/** The language of reports nearest to a preferred one, or to that of the interface. */
export function resolveReportLanguage(preferred?: string): ReportLanguage {
  const locale = normalizeLocale(preferred && preferred !== 'auto' ? preferred : i18n.language)
  return isReportLanguage(locale) ? locale : 'en-US'
}
