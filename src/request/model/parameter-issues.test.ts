/*
 * Runs parameterIssues on one parameter at a time with a real schema validator and the real
 * translations, and compares the lines that a user would read. Each case gives the parts of the
 * parameter that matter, the typed value and whether it is on.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../locales/i18n'
import type { Parameter } from '../../openapi/document'
import { parameterIssues } from './parameter-issues'
import { parameterKey } from './saved-debug-request'
import { createSchemaValidatorCache } from './schemas/schema-validator'

/**
 * Shared by all cases.
 */
const cache = createSchemaValidatorCache()
const check = async (schema: Parameters<typeof cache.compile>[0], value: unknown) => {
  // A schema that cannot be compiled throws here; as the function is async, parameterIssues sees a
  // rejected promise and reports the broken schema.
  const validate = cache.compile(schema)
  return validate(value) ? [] : validate.errors!.map(({ message = '', ...error }) => ({ ...error, message }))
}

const integer = { type: 'integer' }
const text = { type: 'string' }

// Typed text is read as JSON unless the schema's type is string: "12" passes as the integer 12 and
// also as text, whereas "abc" stays text and fails as an integer. A path parameter needs a value
// even if it is not marked as required, but its example will do.
test.each<[string, Partial<Parameter>, value: unknown, enabled: boolean, string[]]>([
  ['a number', { schema: integer }, '12', true, []],
  ['no number', { schema: integer }, 'abc', true, ['limit: must be integer']],
  ['a variable', { schema: integer }, '{{limit}}', true, []],
  ['digits as text', { schema: text }, '12', true, []],
  ['an item', { schema: { type: 'array', items: integer } }, '[1,"b"]', true, ['limit/1: must be integer']],
  [
    'a word that is not allowed',
    { schema: { type: 'string', enum: ['png', 'svg'] } },
    'jpeg',
    true,
    ['limit: must be one of the allowed values: png, svg'],
  ],
  ['nothing', { schema: integer }, '', true, []],
  ['nothing where it must be', { schema: integer, required: true }, '', true, ['limit: required']],
  ['a path left empty', { schema: text, in: 'path' }, undefined, true, ['limit: required']],
  ['a path with an example', { schema: text, in: 'path', example: 'a' }, undefined, true, []],
  ['off', { schema: integer }, 'abc', false, []],
  [
    'off where it must be',
    { schema: integer, required: true },
    '1',
    false,
    ['limit: required parameter is disabled'],
  ],
  ['a broken schema', { schema: { type: 'wrong' } }, '1', true, ['limit: schema cannot be validated']],
  ['null of 3.0', { schema: { type: 'integer', nullable: true } }, 'null', true, []],
])('%s', async (_, given, value, enabled, expected) => {
  const parameter = { name: 'limit', in: 'query', ...given }
  // The key has to be built from the final location, since some cases replace query by path.
  const values = { [parameterKey(parameter.in, 'limit')]: { value, enabled } }
  const issues = await parameterIssues([parameter], values, {}, check, i18n.t)
  expect(issues.map(({ line }) => line)).toEqual(expected)
})
