/*
 * Lets a worker do the body jobs, away from the page.
 */
import { answerJobs } from '../../platform/timed-worker'
import { doBodyJob } from './body-job'

answerJobs(doBodyJob)
