import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Native, Tracing } from '../../program/natives'
import { checked, Shape, shapeValue, without } from '../../program/shape'
import {
  allOf,
  type Input,
  instanceOf,
  type Located,
  oneOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { namedArgument, plain } from '../../types/basics'
import { askedIn } from '../../types/given'
import { schemasOf } from '../../types/schemas'

// The forms of Django, and what they take of a request.

/** What was sent is what a serializer or a form describes; a query has each of their fields. */
export function takeAs(tracer: Tracing, input: Input, schema: JsonObject): void {
  const whole = schemasOf(tracer).resolved(schema)
  const isQuery = input === tracer.contract.query && Object.keys(recordOf(whole.properties)).length > 0
  if (isQuery) checked({ is: 'input', input }, { ...whole, required: askedIn(whole) })
  // `data['owner'] = request.user.id`: nobody has to send that.
  else input.schema = input.written.size > 0 ? without(whole, input.written) : schema
}

/** `OrderForm(request.POST)` reads what a page has sent. */
export const form: Native = ({ tracer, self, named, args }) => {
  const schema = schemasOf(tracer).ofValue(self)
  const sent = allOf(named.get('data') ?? args[0] ?? unknown).find((one) => one.is === 'input')
  if (sent?.is === 'input' && isKnownForm(schemasOf(tracer).resolved(schema))) {
    takeAs(tracer, sent.input, withOther(tracer, sent.input.schema, schema))
    // A page that searches is shown without any words, too.
    if (sent.input === tracer.contract.query)
      for (const name of Object.keys(recordOf(schemasOf(tracer).resolved(schema).properties)))
        delete sent.input.get(name).required
  }
  return { ...shapeValue('django.form', new Shape(schema)), ...madeBy(tracer, self) }
}

/** `class Meta: model = Order`: what a form or a serializer makes when it is saved */
export function madeBy(tracer: Tracing, self: Value | undefined): { types: Typed[] } | undefined {
  const type = oneOf(self)
  const meta = type.is === 'type' ? type.code.inner.find(({ name }) => name === 'Meta') : undefined
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  const model = type.is === 'type' && said ? oneOf(tracer.evaluate(said, type.module.scope)) : unknown
  return model.is === 'type' ? { types: [instanceOf(model).typed] } : undefined
}

/** Several forms may read what one page has sent: which of their fields have to come then can't be told. */
function withOther(tracer: Tracing, before: JsonObject | undefined, schema: JsonObject): JsonObject {
  const [first, second] = [before ?? {}, schema].map((one) =>
    recordOf(schemasOf(tracer).resolved(one).properties),
  )
  const isOther = Object.keys(first!).length > 0 && Object.keys(second!).some((name) => !(name in first!))
  if (!isOther) return schema
  const properties = { ...first, ...second }
  return { type: 'object', properties, 'x-discovery-incomplete': ['type'] }
}

/** A form wants all that may not be blank, whatever stands in the table without it. */
export function askedInForm(
  tracer: Tracing,
  model: Pick<Located<'type'>, 'code' | 'module'>,
  schema: JsonObject,
  declared: readonly string[] = [],
): JsonObject {
  const isAsked = (name: string, part: JsonObject) =>
    declared.includes(name)
      ? askedIn(schema).includes(name)
      : !part.readOnly && !mayBeBlank(tracer, model, name)
  const all = Object.entries(recordOf(schema.properties))
  const required = all.flatMap(([name, part]) => (isAsked(name, recordOf(part)) ? [name] : []))
  return { ...schema, required }
}

/** `models.CharField(blank=True)`, in a model or one above it */
function mayBeBlank(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  name: string,
  depth = 0,
): boolean {
  const field = code.fields.find((one) => one.name === name)
  if (field) return field.value?.is !== 'call' || plain(namedArgument(field.value.args, 'blank')) === true
  const above = code.bases.map((type) => tracer.meanings.of({ type, module }))
  const found = above.find((of) => of.is === 'defined' && of.code !== code)
  return found?.is !== 'defined' || depth > 8 || mayBeBlank(tracer, found, name, depth + 1)
}

/** A box that isn't checked isn't sent. One that a form declares by itself has to be checked. */
export function asForm(schema: JsonObject, declared: readonly string[] = []): JsonObject {
  const { required: all, ...rest } = schema
  const isBox = (name: unknown) =>
    recordOf(recordOf(schema.properties)[String(name)]).type === 'boolean' && !declared.includes(String(name))
  const required = listOf(all).filter((name) => !isBox(name))
  return { ...rest, ...(required.length > 0 && { required }) }
}

const isKnownForm = (schema: JsonObject) => Object.keys(recordOf(schema.properties)).length > 0
