import type { Argument, Expression, Field, Type, TypeCode } from '../code'
import type { Tracing } from '../program/natives'
import { Shape } from '../program/shape'
import { type Module, plainTextOf, Scope, type Typed, type Value } from '../program/values'
import { isEmpty } from './left-open'

// What the code says of a field beside its type: constants in its marks, and what it is set to.

/** `@JsonProperty(Fields.SHOP)`: what stands there in place of a text. */
export function withConstants(
  tracer: Tracing,
  field: Field,
  code: TypeCode,
  at: (type: Type) => Typed,
): Field {
  const isNamed = ({ value }: Argument) => value.is === 'name' || value.is === 'member'
  if (!field.marks.some(({ args }) => args.some(isNamed))) return field
  const { module } = at({ is: 'unknown' })
  const scope = new Scope(module, module.scope, { is: 'type', code, module, statics: new Map() })
  const meant = (arg: Argument): Argument => {
    const said = isNamed(arg) ? plainTextOf(tracer.evaluate(arg.value, scope)) : undefined
    return said === undefined ? arg : { ...arg, value: { is: 'text', value: said } }
  }
  return { ...field, marks: field.marks.map((mark) => ({ ...mark, args: mark.args.map(meant) })) }
}

/** What a field begins with, or what checks it. */
export function valueSet(
  tracer: Tracing,
  { value }: Field,
  at: (type: Type) => Typed,
  { fields }: Pick<TypeCode, 'fields'>,
): Value | undefined {
  const { module } = at({ is: 'unknown' })
  if (!value) return undefined
  const isPython = value.is === 'call' && module.language === 'python'
  return tracer.evaluate(value, isPython ? scopeAt(tracer, value, fields, module) : module.scope)
}

/** `NEW = 'new'`, `KINDS = [(NEW, 'New')]`, `kind = CharField(choices=KINDS)`: each line of a class may use those above it. */
function scopeAt(tracer: Tracing, value: Expression, fields: readonly Field[], module: Module): Scope {
  const scope = new Scope(module, module.scope)
  const own = fields.findIndex((one) => one.value === value)
  const source = JSON.stringify(value.is === 'call' ? value.args : value)
  for (const [index, { name, value: other }] of fields.slice(0, Math.max(own, 0)).entries())
    if (other && source.includes(`"is":"name","name":"${name}"`))
      scope.names.set(
        name,
        tracer.evaluate(other, scopeAt(tracer, other, fields.slice(0, index + 1), module)),
      )
  return scope
}

/** `names: list[str] = fields.List(Name())`: here its type says more. */
export const isVagueField = (value: Value): boolean => {
  const schema = Shape.in(value)?.schema ?? {}
  return isEmpty(schema) || (schema.type === 'array' && isEmpty(schema.items))
}

/**
 * `amount = MoneyField()`, `owner = OwnerSerializer()`, `name = field_of(Order, 'name')`: data of a kind that the program or
 * a package has made.
 */
export const isOwnField = (field: Field): boolean =>
  /(?:Field|Serializer)$|(?:^|_)field(?:_|$)/.test(makerOf(field))

export const isSerializer = (field: Field): boolean => makerOf(field).endsWith('Serializer')

const makerOf = ({ value }: Field): string =>
  value?.is === 'call' && (value.to.is === 'name' || value.to.is === 'member') ? value.to.name : ''
