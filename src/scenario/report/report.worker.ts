import { answerJobs } from '../../platform/timed-worker'
import { buildScenarioReportHtml } from '../model/report/report-html'
import type { ReportLanguage } from '../model/report/report-languages'
import type { ScenarioReport } from '../model/run/scenario-report'

export interface ReportJob {
  report: ScenarioReport
  language: ReportLanguage
}

answerJobs<ReportJob, string>(({ report, language }) => buildScenarioReportHtml(report, language))
