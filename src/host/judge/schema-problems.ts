import type { ErrorObject, ValidateFunction } from 'ajv'
import { clipped } from '../../base/clipped'
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { pointerKeys, pointerTo, valueAt } from '../../openapi/json-pointer'
import {
  createSchemaValidator,
  createSchemaValidatorCache,
} from '../../request/model/schemas/schema-validator'
import { inTime } from '../in-time'

const mostProblems = 5
/** Behind one fault of a schema there may be another. */
const mostRounds = 20
const longestProblem = 300
/** Scenarios are judged where files are saved, too. */
const longestCheckMs = 3000

const validators = createSchemaValidatorCache()

/** What keeps a value from fitting a schema, in words; and what of the schema nobody can use, or why nobody can tell. */
export function schemaProblems(schema: Schema, value: unknown): { problems: string[]; unchecked: string[] } {
  let check: ValidateFunction | undefined
  try {
    const unused: string[] = []
    const errors = inTime(() => {
      check = compiled(schema, unused)
      return check(value) ? [] : check.errors!
    }, longestCheckMs)
    // These only say that something else is the reason.
    const reasons = errors.filter(
      ({ keyword, schemaPath }) => keyword !== 'if' && !schemaPath.endsWith('/else/false schema'),
    )
    const told = reasons.length > 0 ? reasons : errors
    const left = told.length - mostProblems
    const problems = told.slice(0, mostProblems).map(problemText)
    return {
      problems: left > 0 ? [...problems, `${left} more`] : problems,
      unchecked: unused.map((place) => clipped(`The schema itself is wrong: ${place}`, longestProblem)),
    }
  } catch (error) {
    const what = check ? 'The check did not end' : 'The schema itself is wrong'
    return { problems: [], unchecked: [clipped(`${what}: ${errorText(error)}`, longestProblem)] }
  }
}

/** @param unused gets what had to be left out: the rest of the schema still tells a lot */
function compiled(schema: Schema, unused: string[]): ValidateFunction {
  try {
    return validators.compile(schema)
  } catch (error) {
    const usable = structuredClone(schema)
    const validator = createSchemaValidator()
    for (let round = 0; round < mostRounds && !validator.validateSchema(usable); round++) {
      for (const { instancePath, message } of validator.errors!) {
        const keys = pointerKeys(instancePath)
        while (Array.isArray(valueAt(usable, keys.slice(0, -1)))) keys.pop()
        const holder = valueAt(usable, keys.slice(0, -1))
        const key = keys.at(-1)
        if (key === undefined || !isRecord(holder) || !Object.hasOwn(holder, key)) continue
        // Where it stands in the schema that was made for the check would tell nobody anything.
        const place = pointerTo(keys[0] === '$defs' ? keys.slice(2) : keys)
        unused.push(`${place} ${clipped(JSON.stringify(holder[key]), 100)} ${message}`)
        delete holder[key]
      }
    }
    if (unused.length === 0) throw error
    return validators.compile(usable)
  }
}

function problemText({ instancePath, keyword, message, params }: ErrorObject): string {
  const detail = params.additionalProperty ?? params.allowedValues?.join(', ')
  const said = keyword === 'false schema' ? 'must NOT be there' : message
  return clipped(`${instancePath || '/'} ${said}${detail === undefined ? '' : `: ${detail}`}`, longestProblem)
}
