import type { JsonObject } from '../../base/record'
import type { Field, FunctionCode, TypeCode } from '../code'
import {
  argumentOf,
  boolean,
  format,
  markOf,
  namedArgument,
  number,
  plain,
  string,
  textArgument,
} from './basics'
import type { Kinds, Property } from './rules'

// Jackson, which Spring and most servers of JAX-RS write JSON with, asks the getters of an object for what it holds.

const isLombok = ({ marks }: { marks: readonly { name: string }[] }) =>
  marks.some(({ name }) => /^(?:Data|Getter|Value)$/.test(name))

const isFlag = ({ type }: Field): boolean => type?.is === 'named' && type.name === 'boolean'

/** `getURL()` is `url`, `isOpen()` is `open`. */
function propertyOf({ name, parameters, returns, fixed, exported }: FunctionCode): string | undefined {
  const [, how, rest = ''] = /^(get|is)([A-Z].*)$/.exec(name) ?? []
  const type = returns?.is === 'named' ? returns.name : ''
  const isGetter = how === 'get' ? type !== 'void' : /^[bB]oolean$/.test(type)
  if (!how || !isGetter || !returns || !exported || fixed || parameters.length > 0) return undefined
  return rest.replace(/^[A-Z]+/, (start) => start.toLowerCase())
}

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase()

/** All that is written of an object: a getter may say more of a field, or have none. */
export function writtenOfBean(owner: TypeCode): readonly Field[] {
  const getters = owner.methods.flatMap((method) => {
    const name = propertyOf(method)
    return name === undefined ? [] : [{ name, method }]
  })
  const told = new Set<FunctionCode>()
  const fields = owner.fields.map((field): Field => {
    if (field.fixed) return field
    // `boolean isOpen` has the getter `isOpen()`.
    const open = /^is[A-Z]/.test(field.name) && isFlag(field) ? field.name.slice(2) : undefined
    const getter = getters.find(
      ({ name }) => sameName(name, field.name) || (open !== undefined && sameName(name, open)),
    )
    if (!getter) {
      const isRead = isLombok(owner) || isLombok(field)
      if (!isRead && markOf(field, 'Transient')) return { ...field, hidden: true }
      return open !== undefined && isRead ? renamed(field, open) : field
    }
    const { returns, marks } = getter.method
    told.add(getter.method)
    const { hidden: _, ...shown } = field
    const whole = { ...shown, marks: [...field.marks, ...marks], ...(returns && { type: returns }) }
    return sameName(getter.name, field.name) ? whole : renamed(whole, getter.name)
  })
  const more = getters.flatMap(({ name, method: { returns, marks, doc } }): Field[] =>
    returns ? [{ name, type: returns, marks, computed: true, ...(doc && { doc }) }] : [],
  )
  return [...fields, ...more.filter((_, index) => !told.has(getters[index]!.method))]
}

const renamed = (field: Field, name: string): Field => ({
  ...field,
  name: name.charAt(0).toLowerCase() + name.slice(1),
})

const valueIn = (owner: TypeCode) => owner.methods.find((one) => markOf(one, 'JsonValue'))

/** `@JsonValue String getCode()` is all that is written of an object. */
export const writerOfBean = (owner: TypeCode): { method: string } | undefined => {
  const method = owner.sort === 'enum' ? undefined : valueIn(owner)
  return method && { method: method.name }
}

/** What stands for a choice: its name, or what `@JsonValue` means. */
export function choiceOfBean({ name, value }: Field, owner: TypeCode): string | number | undefined {
  const method = valueIn(owner)
  const field = owner.fields.find((one) => markOf(one, 'JsonValue'))
  if (!method && !field) return name
  const body = JSON.stringify(method?.body ?? '')
  if (/"name":"toLowerCase"/.test(body)) return name.toLowerCase()
  if (/"name":"(?:name|toString)"/.test(body)) return name
  const [, given = field?.name] = /"name":"(\w+)"\}+\]$/.exec(body) ?? []
  const maker = owner.methods.find((one) => one.name === 'constructor')
  const names = maker?.parameters ?? owner.fields.filter(({ fixed }) => !fixed)
  const at = names.findIndex((one) => one.name === given)
  const said = value?.is === 'list' ? plain(value.items[at]) : undefined
  return typeof said === 'string' || typeof said === 'number' ? said : undefined
}

/** `json.writeNumber(type.getCode())`, where a serializer writes nothing else */
function writtenIn({ methods }: TypeCode): JsonObject {
  const body = JSON.stringify(methods.find(({ name }) => name === 'serialize')?.body ?? '')
  const written = new Set(Array.from(body.matchAll(/"name":"write(?!Null)(\w+)"/g), ([, what]) => what))
  const [only, another] = written
  if (another !== undefined) return {}
  return only === 'String' ? string : only === 'Number' ? number : only === 'Boolean' ? boolean : {}
}

/** `@JsonSerialize(using = ToStringSerializer.class)`, `@JsonFormat(pattern = "yyyy-MM-dd HH:mm")` */
export function writtenAs(field: Field): Pick<Property, 'instead' | 'by'> {
  const serializer = namedArgument(markOf(field, 'JsonSerialize')?.args ?? [], 'using')
  if (serializer?.is === 'type') {
    const { type } = serializer
    const isText = type.is === 'named' && /^ToString(?:Serializer|SerializerBase)$/.test(type.name)
    return isText ? { instead: string } : { by: { type, as: writtenIn } }
  }
  const pattern = textArgument(markOf(field, 'JsonFormat', 'JSONField'), 'pattern', 'format')
  if (pattern === undefined) return {}
  return { instead: pattern === 'yyyy-MM-dd' ? format('date') : string }
}

/** `@JsonTypeInfo(use = NAME, property = "kind") @JsonSubTypes({ @Type(value = Van.class, name = "van") })` */
export function kindsOfBean(owner: TypeCode): Kinds | undefined {
  const about = markOf(owner, 'JsonTypeInfo')
  const include = JSON.stringify(namedArgument(about?.args ?? [], 'include') ?? '')
  if (!about || /WRAPPER|EXTERNAL/.test(include)) return undefined
  const isNamed = /"NAME"/.test(JSON.stringify(namedArgument(about.args, 'use') ?? ''))
  const tag = textArgument(about, 'property') ?? (isNamed ? '@type' : undefined)
  const listed = argumentOf(markOf(owner, 'JsonSubTypes'), 'value')
  const all = (listed?.is === 'list' ? listed.items : [listed]).flatMap((one) => {
    const args = one?.is === 'call' ? one.args : []
    const type = namedArgument(args, 'value') ?? args.find(({ name }) => name === undefined)?.value
    const name = plain(namedArgument(args, 'name'))
    return type?.is === 'type' ? [{ type: type.type, ...(typeof name === 'string' && { name }) }] : []
  })
  return { ...(isNamed && { tag }), ...(all.length > 0 && { of: all }) }
}
