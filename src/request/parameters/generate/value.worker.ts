/*
 * Loading this module hands generateParameterValue to answerJobs as its handler.
 */
import { answerJobs } from '../../../platform/timed-worker'
import { generateParameterValue } from './generate-parameter-value'

answerJobs(generateParameterValue)
