/*
 * Checks values against schemas in a worker, with one cache of compiled validators for all jobs,
 * and answers with four fields of each failure, or an empty list when the value fits.
 */
import { answerJobs } from '../../platform/timed-worker'
import type { SchemaFailure } from '../model/parameter-issues'
import { createSchemaValidatorCache } from '../model/schemas/schema-validator'
import type { SchemaCheckJob } from './check-value'

const cache = createSchemaValidatorCache()

answerJobs(({ schema, value }: SchemaCheckJob): SchemaFailure[] => {
  const check = cache.compile(schema)
  if (check(value)) return []
  return check.errors!.map(({ instancePath, keyword, params, message = '' }) => ({
    instancePath,
    keyword,
    params,
    message,
  }))
})
