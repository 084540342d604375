import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { type AllowedValue, allowedValues } from '../../openapi/reading/allowed-values'
import { displayValue } from './display-value'
import type { Translate } from './viewer-messages'

/** What a schema demands of a value, in one line: "[1, 10) enum: [a, b] = a". Long parts are cut unless it is `whole`. */
export function constraintText(
  schema: unknown,
  { whole = false, translate = (word) => word }: { whole?: boolean; translate?: Translate } = {},
): string {
  if (!isRecord(schema)) return ''
  const { minLength, maxLength, minItems, maxItems, pattern } = schema
  const items = interval(minItems, maxItems)
  return [
    range(schema),
    interval(minLength, maxLength),
    items,
    schema.uniqueItems === true && translate('unique'),
    isNumber(schema.multipleOf) && `${translate('multiple of')} ${schema.multipleOf}`,
    enumeration(valuesOf(schema), whole),
    typeof pattern === 'string' && `pattern: ${whole ? pattern : clip(pattern, 40, 37, '…')}`,
    schema.contentEncoding,
    schema.contentMediaType,
    schema.nullable === true && translate('nullable'),
    schema.readOnly === true && translate('read-only'),
    schema.writeOnly === true && translate('write-only'),
    schema.deprecated === true && translate('deprecated'),
    Object.hasOwn(schema, 'default') &&
      ['string', 'number', 'boolean'].includes(typeof schema.default) &&
      `= ${displayValue(schema.default)}`,
  ]
    .filter(Boolean)
    .join(' ')
}

const measures = [
  'minimum',
  'exclusiveMinimum',
  'maximum',
  'exclusiveMaximum',
  'minLength',
  'maxLength',
  'minItems',
  'maxItems',
  'uniqueItems',
  'multipleOf',
  'contentEncoding',
  'contentMediaType',
]

/** The bounds in the schema's own words, one a line: "[1, 80]" may be a length or a range. */
export const measureText = (schema: unknown): string =>
  measures
    .map((name) => [name, ownMember(schema, name)])
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}: ${displayValue(value)}`)
    .join('\n')

const isNumber = (value: unknown): value is number => typeof value === 'number'

const interval = (min: unknown, max: unknown): string | undefined =>
  written({ value: isNumber(min) ? min : '' }, { value: isNumber(max) ? max : '' })

const range = (schema: JsonObject): string | undefined =>
  written(bound(schema.minimum, schema.exclusiveMinimum), bound(schema.maximum, schema.exclusiveMaximum))

interface Bound {
  value: number | ''
  exclusive?: boolean
}

/** "[1, 10)", but "≥ 1" where there is no other end. */
function written(lower: Bound, upper: Bound): string | undefined {
  if (lower.value === '' && upper.value === '') return undefined
  if (upper.value === '') return `${lower.exclusive ? '>' : '≥'} ${lower.value}`
  if (lower.value === '') return `${upper.exclusive ? '<' : '≤'} ${upper.value}`
  return `${lower.exclusive ? '(' : '['}${lower.value}, ${upper.value}${upper.exclusive ? ')' : ']'}`
}

/** Before version 3.1 `exclusive…` was a flag beside the bound. */
function bound(inclusive: unknown, exclusive: unknown): Bound {
  if (isNumber(exclusive)) return { value: exclusive, exclusive: true }
  return { value: isNumber(inclusive) ? inclusive : '', exclusive: exclusive === true }
}

/** The values of a schema with what the document says of them; none where it says nothing. */
export function valueMeanings(schema: unknown, document: unknown): AllowedValue[] {
  const values = allowedValues(schema, recordOf(document))
  // Of an only value, the schema says it itself.
  return values.length > 1 && values.some(({ title, description }) => title || description) ? values : []
}

/** The only values that a schema allows. */
export const valuesOf = (schema: unknown): unknown[] => allowedValues(schema, {}).map(({ value }) => value)

function enumeration(values: unknown[], whole: boolean): string | undefined {
  if (values.length === 0) return undefined
  const text = `enum: [${values.map(displayValue).join(', ')}]`
  return whole ? text : clip(text, 60, 57, '…]')
}

const clip = (text: string, longest: number, kept: number, end: string): string =>
  text.length > longest ? text.slice(0, kept) + end : text
