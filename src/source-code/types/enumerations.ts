/*
 * Turns an enumeration of any supported language into a JSON Schema, and finds the written form of
 * a single member named as a type. The rules of the module's language say how each choice is
 * written and whether it holds data. Choices without data become a plain `enum`, others a `oneOf`
 * whose held types go back through `ofType` one level deeper.
 */
import type { JsonObject } from '../../base/record'
import { type Field, named } from '../code'
import type { Meaning } from '../program/meanings'
import type { Tracing } from '../program/natives'
import { type Module, oneOf, plainTextOf, type Typed } from '../program/values'
import { joined } from './combined'
import type { Habits } from './rules'
import { typeRules } from './type-rules'

interface Describing {
  readonly tracer: Tracing
  readonly habits: Habits
  ofType(typed: Typed, depth?: number): JsonObject
  resolved(schema: JsonObject): JsonObject
}

/** The choices of an enumeration, each with what it holds. */
export function enumeration(
  schemas: Describing,
  { code, module, bound }: Meaning & { is: 'defined' },
  depth: number,
  habits = schemas.habits,
): JsonObject {
  const { choice, chosen, tagged, held } = typeRules[module.language]
  // A choice for which neither the language's rules nor its evaluated value give a name is dropped
  // here, which the count below relies on.
  const choices = code.fields.flatMap((field) => {
    const name = choice(field, code, habits) ?? choiceIn(schemas.tracer, field, module)
    return name === undefined ? [] : [{ name, type: tagged && (held ? held(field, code) : field.type) }]
  })
  // `RED = colours.red()`: without one of them, the others aren't all.
  if (module.language === 'python' && choices.length < code.fields.filter((one) => !one.hidden).length)
    return {}
  const plain = choices.filter(({ type }) => !type).map(({ name }) => name)
  const { tag, content, isBare } = tagged?.(code) ?? {}
  // An enumeration with no choices left gets here too, as 0 equals 0, and then takes the type from
  // `chosen` or stays open.
  if (plain.length === choices.length && !tag) {
    const type = plain.every((one) => typeof one === 'number') ? 'integer' : 'string'
    const written = plain.length > 0 ? undefined : chosen?.(code, habits)
    return plain.length > 0
      ? { type, enum: plain }
      : written
        ? schemas.ofType({ type: written, module }, depth + 1)
        : {}
  }
  const part = (name: string, schema: JsonObject): JsonObject => ({
    type: 'object',
    properties: { [name]: schema },
    required: [name],
  })
  // With tag `kind` and content `data`, a choice `Car` gives `{ kind: 'Car', data: … }`; with
  // neither, `{ Car: … }`; a bare one gives just what it holds.
  const written = choices.flatMap(({ name, type }): JsonObject[] => {
    if (!type) return tag ? [part(tag, { const: name })] : isBare ? [{ type: 'null' }] : []
    const held = schemas.ofType({ type, module, bound }, depth + 1)
    if (isBare) return [held]
    if (!tag) return [part(String(name), held)]
    return [joined([part(tag, { const: name }), content ? part(content, held) : schemas.resolved(held)])]
  })
  // The loop above yields nothing for these choices, so they are gathered into one text enum here.
  const isListed = plain.length > 0 && !tag && !isBare
  return { oneOf: [...(isListed ? [{ type: 'string', enum: plain }] : []), ...written] }
}

/** `RED = Colours.RED` of Python is what that stands for. */
function choiceIn(tracer: Tracing, { value, hidden }: Field, module: Module): string | number | undefined {
  if (module.language !== 'python' || !value || hidden) return undefined
  const said = oneOf(tracer.evaluate(value, module.scope))
  return said.is === 'constant' && typeof said.value === 'number' ? said.value : plainTextOf(said)
}

/** `kind: Kind.Car` */
export function choiceNamed({ tracer, habits }: Describing, typed: Typed): string | number | undefined {
  // `Kind.Car` gives `Kind` and `Car`; a name with two dots doesn't match, which leaves both
  // undefined.
  const [, of, name] = (typed.type.is === 'named' && /^(\w+)\.(\w+)$/.exec(typed.type.name)) || []
  const meaning = of ? tracer.meanings.of({ ...typed, type: named(of) }) : undefined
  if (meaning?.is !== 'defined' || meaning.code.sort !== 'enum') return undefined
  const field = meaning.code.fields.find((one) => one.name === name)
  return field && typeRules[meaning.module.language].choice(field, meaning.code, habits)
}
