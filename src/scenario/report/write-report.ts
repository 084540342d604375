import { timedWorker } from '../../platform/timed-worker'
import type { ReportJob } from './report.worker'

/** The report as a page that needs nothing else. Fails when what it was given is no report. */
export const writeReport = timedWorker<ReportJob, string>(
  () => new Worker(new URL('./report.worker.ts', import.meta.url), { type: 'module', name: 'report' }),
  300_000,
)
