import type { Argument, Expression, Field, Type, TypeCode } from '../code'
import { namedArgument, plain } from './basics'

// What models of pydantic say of their data beside the types of their fields.

const saysOneWay =
  /"(?:exclude|validation_alias|serialization_alias|AliasGenerator|(?:field|model)_serializer|(?:Plain|Wrap)Serializer|Json)"/

/** `Field(exclude=True)`, `@field_serializer('at')`: a model that answers otherwise than it is asked. */
export const readsOtherwise = ({ fields, methods, bases }: TypeCode): boolean =>
  bases.length > 0 && saysOneWay.test(JSON.stringify([fields, methods.map(({ marks }) => marks)]))

const describesField = /^(?:Field|field|Body|Query|Path|Header|Cookie|Form|File|Meta|Param(?:eter)?)$/

const nameOf = (one: Expression): string => (one.is === 'name' || one.is === 'member' ? one.name : '')

/** `Annotated[int, Gt(0), Field(alias='Number')]` */
export function describedIn(type: Type | undefined): Extract<Expression, { is: 'call' }> | undefined {
  const rest = type?.is === 'named' && /(?:^|\.)Annotated$/.test(type.name) ? type.of.slice(1) : []
  for (const one of rest)
    if (one.is === 'of-value' && one.value.is === 'call' && describesField.test(nameOf(one.value.to)))
      return one.value
  return undefined
}

/** The name that a field is sent or written with, where that is another one: `AliasChoices('zip', 'code')` */
export function aliasIn(args: readonly Argument[], isSent: boolean): string | undefined {
  for (const name of [isSent ? 'validation_alias' : 'serialization_alias', 'alias']) {
    const said = namedArgument(args, name)
    const alias = plain(said?.is === 'call' ? said.args[0]?.value : said)
    if (typeof alias === 'string') return alias
  }
  return undefined
}

export const isLeftOut = (args: readonly Argument[]): boolean =>
  plain(namedArgument(args, 'exclude')) === true

/** `@field_serializer('at', 'until')`: the method that writes a field. */
export const writerOf = ({ name }: Field, { methods }: TypeCode): string | undefined =>
  methods.find(({ marks }) =>
    marks.some(
      (mark) =>
        /(?:^|\.)field_serializer$/.test(mark.name) &&
        mark.args.some((one) => !one.name && (plain(one.value) === name || plain(one.value) === '*')),
    ),
  )?.name

/** `@model_serializer` stands above the method that writes all of a model. */
export const writerOfAll = ({ methods }: TypeCode): string | undefined =>
  methods.find(({ marks }) => marks.some(({ name }) => /(?:^|\.)model_serializer$/.test(name)))?.name

/** What `model_config = ConfigDict(…)`, or a class `Config` within, says under a name. */
export function configured({ fields, inner }: TypeCode, name: string): Expression | undefined {
  const said = fields.find((one) => one.name === 'model_config')?.value
  if (said?.is === 'call') return namedArgument(said.args, name)
  if (said?.is === 'object') return said.entries.find(({ key }) => plain(key) === name)?.value
  const config = inner.find((one) => one.name === 'Config')
  return config?.fields.find((one) => one.name === name)?.value
}

export const takesMore = (owner: TypeCode): boolean => {
  const extra = configured(owner, 'extra')
  return plain(extra) === 'allow' || (extra?.is === 'member' && extra.name === 'allow')
}

const spellings: readonly [RegExp, string][] = [
  [/camel/i, 'camelCase'],
  [/pascal/i, 'PascalCase'],
  [/snake/i, 'snake_case'],
  [/kebab|"-"/i, 'kebab-case'],
  [/"name":"upper"/, 'UPPERCASE'],
  [/"name":"lower"/, 'lowercase'],
]

/** `alias_generator=to_camel`, `AliasGenerator(serialization_alias=to_camel)` */
export function spellingOf(owner: TypeCode, isSent = false): string | undefined {
  const said = configured(owner, 'alias_generator')
  const isOneWay = said?.is === 'call' && nameOf(said.to) === 'AliasGenerator'
  const one = isOneWay
    ? (namedArgument(said.args, isSent ? 'validation_alias' : 'serialization_alias') ??
      namedArgument(said.args, 'alias'))
    : said
  const text = JSON.stringify(one ?? '')
  return spellings.find(([how]) => how.test(text))?.[1]
}

/** A model that holds nothing but one value: `class Names(RootModel[list[str]])`, `__root__: list[str]` */
export function heldAlone({ bases, fields }: TypeCode): Type | undefined {
  const base = bases.find((one) => one.is === 'named' && /(?:^|\.)RootModel$/.test(one.name))
  const named = fields.find(({ name }) => name === '__root__' || (base && name === 'root'))
  return named?.type ?? (base?.is === 'named' ? base.of[0] : undefined)
}
