import { canonicalJson } from '../../../base/canonical-json'
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { Contract } from '../../program/contract'
import { type Derived, type Knowledge, methodsOf, type Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { Shape } from '../../program/shape'
import {
  allOf,
  instanceOf,
  type Located,
  list,
  object,
  oneOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../../program/values'
import { sentFor, withoutSecrets, withSent } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { sourceOf } from '../handler-code'
import { methodNamed } from '../marks'

// Serializers that write their data in a way of their own, `def to_representation(self, order)`, and read it as usual.

/** What the serializer that is being described would write without that. */
const usualNow = new Noted<JsonObject>()

/** `class Meta: model = Order` */
function modelOf(tracer: Tracing, { code, module }: Located<'type'>): Value {
  const meta = code.inner.find(({ name }) => name === 'Meta')
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  const model = said ? oneOf(tracer.evaluate(said, module.scope)) : unknown
  return model.is === 'type' ? instanceOf(model) : unknown
}

/** A serializer as it is made without options of its own: `self.expand = kwargs.pop('expand', [])`. */
function madeOf(tracer: Tracing, type: Located<'type'>, schema: JsonObject): Value {
  const made: Value = { ...object([]), type: instanceOf(type).typed }
  const maker = methodNamed(tracer, type, '__init__')
  if (maker) tracer.call({ ...maker, self: made }, [], type.module)
  made.members.set('fields', list(Object.keys(recordOf(schema.properties)).map(text)))
  return made
}

/** `def to_internal_value(self, data): return super().to_internal_value({'word': data})` takes something else than its fields. */
function takesOther(tracer: Tracing, type: Located<'type'>): boolean {
  const method = methodNamed(tracer, type, 'to_internal_value')
  const data = method?.code.parameters.find(({ name }) => name !== 'self')?.name
  if (!method || !data) return false
  const source = sourceOf(tracer, method)
  const isHandedOn = new RegExp(`\\.to_internal_value\\(\\s*${data}\\s*\\)`).test(source)
  const isChanged = new RegExp(
    `\\b${data}(?:\\[[^\\]]*\\])?\\s*=[^=]|\\b${data}\\.(?:pop|update|setdefault)\\(`,
  )
  return !isHandedOn || isChanged.test(source)
}

/** `for name in secret_for(user): del self.fields[name]`, on the way to an answer: any of them may be missing. */
function leavesOut(tracer: Tracing, type: Located<'type'>, method: Located<'function'>): boolean {
  const own = sourceOf(tracer, method)
  const called = Array.from(own.matchAll(/\bself\.(\w+)\(/g), ([, name]) => methodNamed(tracer, type, name!))
  return [own, ...called.map((one) => (one ? sourceOf(tracer, one) : ''))].some((source) =>
    /\bdel self\.fields\[[a-z_]|\bself\.fields\.pop\([a-z_]/.test(source),
  )
}

/** Adds to a description of a serializer what its own `to_representation` and `to_internal_value` make of it. */
export const withOwnWriting =
  (describe: Derived): Derived =>
  (type, own, tracer) => {
    const schema = describe(type, own, tracer)
    const taken: JsonObject = takesOther(tracer, type)
      ? { ...sentFor(schema), 'x-discovery-incomplete': ['type'] }
      : schema
    const method = methodNamed(tracer, type, 'to_representation')
    if (!method) return withoutSecrets(taken === schema ? schema : withSent(schema, taken))
    // What it looks at on the way is no part of the request that is being answered.
    const [before, { contract }] = [usualNow.in(tracer), tracer]
    usualNow.set(tracer, schema)
    tracer.contract = Object.assign(new Contract(), { isAnswering: true })
    const self = madeOf(tracer, type, schema)
    const value = tracer.call({ ...method, self }, [modelOf(tracer, type)], type.module)
    tracer.contract = contract
    const schemas = schemasOf(tracer)
    // `if is_csv(): return flat(data)`, and else the data as it is
    const asUsual = canonicalJson(schemas.ofValue(usualData(tracer)))
    const usual = allOf(value).find((one) => canonicalJson(schemas.ofValue(one)) === asUsual)
    usualNow.set(tracer, before)
    const written = schemas.ofValue(usual ?? value)
    // `written[name] = value` for all fields leaves open what their names are.
    const isMap = written.additionalProperties !== undefined && isEmpty(recordOf(written.properties))
    const isOpen = isEmpty(written) || written.type === 'null' || isMap
    const sent = isOpen ? { ...schema, 'x-discovery-incomplete': ['type'] } : written
    const { required: _, ...optional } = sent
    return withSent(leavesOut(tracer, type, method) ? optional : sent, taken)
  }

/** An object that the program may add to, and take from. */
function usualData(tracer: Tracing): Value | undefined {
  const schema = usualNow.in(tracer)
  if (!schema) return undefined
  const shown = Object.entries(recordOf(schema.properties)).filter(([, one]) => !recordOf(one).writeOnly)
  const names = listOf(schema.required)
  return {
    ...object(shown.map(([name, one]) => [name, shaped(recordOf(one))])),
    optional: new Set(shown.flatMap(([name]) => (names.includes(name) ? [] : [name]))),
    ...(schema['x-discovery-incomplete'] !== undefined && { open: true }),
  } as Value
}

const serializers = ['Serializer', 'ModelSerializer', 'HyperlinkedModelSerializer'].map(
  (name) => `rest_framework.serializers.${name}`,
)

export const writtenKnowledge: Knowledge = {
  calls: {
    ...methodsOf(serializers, { to_representation: ({ tracer }) => usualData(tracer) }),
    'django.serializer.to_representation': ({ self }) => Shape.in(self)?.value,
  },
}
