/*
 * Lets one preview reader answer all jobs of this worker.
 */
import { answerJobs } from '../../../platform/timed-worker'
import { previewReader } from '../../../request/model/preview/preview-reader'

answerJobs(previewReader())
