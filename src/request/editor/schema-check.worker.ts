import { answerJobs } from '../../platform/timed-worker'
import { createSchemaValidatorCache } from '../model/schemas/schema-validator'
import type { SchemaCheckJob, SchemaFailure } from './check-value'

const cache = createSchemaValidatorCache()

answerJobs(({ schema, value }: SchemaCheckJob): SchemaFailure[] => {
  const check = cache.compile(schema)
  if (check(value)) return []
  return check.errors!.map(({ instancePath, message = '' }) => ({ instancePath, message }))
})
