import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import { checked, without } from '../../program/shape'
import { allOf, membersOf, oneOf, shaped, type Value } from '../../program/values'
import { binary } from '../../types/basics'
import type { Reading } from '../routes'
import { mergedInto, type Prepared, unprepared } from './laravel-prepared'
import { schemaOfRules, withMaps } from './laravel-rules'
import { typeAt } from './laravel-tables'

// What a request has to hold, by the rules that it is checked with.

export const hasBody = ({ contract }: Pick<Reading, 'contract'>) =>
  !/^(?:GET|HEAD|DELETE|OPTIONS)$/.test(contract.method)

/** What is checked comes in the query of a request that has no body. */
export function noteChecked({ contract }: Pick<Reading, 'contract'>, schema: JsonObject): void {
  if (!hasBody({ contract })) checked({ is: 'input', input: contract.query }, schema)
  else {
    const hasFile = JSON.stringify(schema).includes(`"format":"${binary.format}"`)
    const before = contract.body.takesMore ? contract.body.schema : undefined
    const isForm = hasFile || contract.bodyTypes.has('multipart/form-data')
    contract.bodyTypes.clear()
    const body = contract.bodyAs(isForm ? 'multipart/form-data' : 'application/json')
    body.schema = before ? both(before, schema) : schema
    // What has no rule may come as well.
    body.takesMore = true
  }
}

/** A request that is checked twice has to pass both. */
function both(one: JsonObject, other: JsonObject): JsonObject {
  const required = [...new Set([...listOf(one.required), ...listOf(other.required)])]
  return {
    ...one,
    properties: { ...recordOf(other.properties), ...recordOf(one.properties) },
    ...(required.length > 0 && { required }),
  }
}

function lacking(schema: JsonObject, { own, filled }: Prepared): JsonObject {
  if (own.size + filled.size === 0) return schema
  const { required, properties, ...rest } = schema
  const left = listOf(required).filter((name) => !own.has(String(name)) && !filled.has(String(name)))
  const isLeft = ([name]: [string, unknown]) => !own.has(name)
  return {
    ...rest,
    properties: Object.fromEntries(Object.entries(recordOf(properties)).filter(isLeft)),
    ...(left.length > 0 && { required: left }),
  }
}

/**
 * @param prepared what the program puts there itself
 * @param part the only member of a request that is checked, if it isn't all of it
 */
export function checkedBy(tracer: Tracing, rules: Value, prepared = unprepared, part?: string): Value {
  const whole = withMaps(
    schemaOfRules(rules, (table, column) => typeAt(tracer, table, column)),
    tracer.program,
  )
  const holder = tracer.contract[hasBody(tracer) ? 'body' : 'query']
  const merged = mergedInto.get(holder)
  const isFilled = mergedInto.has(holder) && !merged
  const filled = new Set([...prepared.filled, ...(merged ?? [])])
  const checkedAll = without(lacking(whole, { ...prepared, filled }), holder.written)
  // `if ($request->has('key_id')) $this->validate(…)` asks for nothing where that isn't so.
  const { required, ...optional } = checkedAll
  const checkedPart = tracer.isCertain && !isFilled ? checkedAll : optional
  const schema: JsonObject = part
    ? {
        type: 'object',
        properties: { [part]: checkedPart },
        ...(listOf(checkedPart.required).length > 0 && { required: [part] }),
      }
    : checkedPart
  // `['name' => Order::getRules()['name']]`, where those can't be read
  const isOpen = (rule: Value) =>
    rule.is === 'unknown' || ((rule.is === 'object' || rule.is === 'list') && rule.open)
  const isUnread = (one: Value) => [...membersOf(one).values()].some((rule) => isOpen(oneOf(rule)))
  const isRead =
    !isFilled &&
    !allOf(rules).some(isUnread) &&
    !partlyKnown(tracer).has(rules) &&
    allOf(rules).every((one) => (one.is === 'object' && !one.open) || one.is === 'list')
  // A request without rules may need nothing.
  if (!isRead || Object.keys(recordOf(schema.properties)).length > 0) noteChecked(tracer, schema)
  if (!isRead) tracer.contract.gaps.add(hasBody(tracer) ? 'body-schema-unknown' : 'query-unknown')
  return shaped(schema)
}
