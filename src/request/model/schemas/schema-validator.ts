import type { ValidateFunction } from 'ajv'
import Ajv2020 from 'ajv/dist/2020'
import addFormats from 'ajv-formats'
import { readPattern } from '../../../base/pattern'
import type { Schema } from '../../../openapi/document'

/** 19.99 is a multiple of 0.01, though a computer's quotient of the two is none. */
function isMultipleOf(step: number, value: number): boolean {
  const quotient = value / step
  return Math.abs(quotient - Math.round(quotient)) <= 4 * Number.EPSILON * Math.abs(quotient)
}

/** Fails for a pattern that nobody here can read; a text that is none. */
const patterns = Object.assign(
  (source: string) => {
    const pattern = readPattern(source)
    if (!pattern) throw new Error(`"${source}" is no pattern`)
    return pattern
  },
  { code: 'new RegExp' },
)

/** For values of a request and its answer: all errors, and no complaint about keywords of OpenAPI's own. */
export function createSchemaValidator() {
  const validator = new Ajv2020({
    strict: false,
    allErrors: true,
    // Two schemas may carry the same "$id".
    addUsedSchema: false,
    logger: false,
    // A member may be called "constructor".
    ownProperties: true,
    code: { regExp: patterns },
  })
  addFormats(validator)
  validator.addFormat('regex', (text) => readPattern(text) !== undefined)
  validator.removeKeyword('multipleOf')
  validator.addKeyword({
    keyword: 'multipleOf',
    type: 'number',
    schemaType: 'number',
    validate: isMultipleOf,
    error: { message: ({ schema }) => `must be multiple of ${schema}` },
  })
  return validator
}

const mostKept = 100
const mostText = 1_048_576
const longestKept = 524_288

/** Compiles each schema once, and forgets all of them before they grow too many. */
export function createSchemaValidatorCache() {
  let validator = createSchemaValidator()
  let kept = new Map<string, ValidateFunction>()
  let length = 0

  function reset() {
    validator = createSchemaValidator()
    kept = new Map()
    length = 0
  }

  return {
    compile(schema: Schema): ValidateFunction {
      const text = JSON.stringify(schema)
      const known = kept.get(text)
      if (known) return known
      if (text.length > longestKept) return createSchemaValidator().compile(schema)
      if (kept.size >= mostKept || length + text.length > mostText) reset()
      let check: ValidateFunction
      try {
        check = validator.compile(schema)
      } catch {
        // What earlier schemas left behind may be in the way.
        reset()
        check = validator.compile(schema)
      }
      kept.set(text, check)
      length += text.length
      return check
    },
  }
}
