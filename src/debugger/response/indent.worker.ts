/*
 * Indents JSON in a worker, off the page's own thread.
 */
import { answerJobs } from '../../platform/timed-worker'
import { indentJson } from '../../request/model/preview/json-text'

answerJobs(indentJson)
