/*
 * Runs the highlighter off the main thread, one job per code text.
 */
import { answerJobs } from '../../platform/timed-worker'
import { highlightHtml } from '../../ui-kit/highlight/highlighter'

export interface HighlightJob {
  code: string
  language: string
}

answerJobs(({ code, language }: HighlightJob) => highlightHtml(code, language))
