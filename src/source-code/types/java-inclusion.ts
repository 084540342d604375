import type { Field, Mark, Type } from '../code'
import { argumentOf, markOf, namedArgument, plain } from './basics'
import type { Omits } from './rules'

// What answers leave out, and what may be null in them.

/** `@JsonInclude(Include.NON_NULL)`, and how it was written before. */
export function omitsOf(of: { marks: readonly Mark[] }): Omits | undefined {
  const mark = markOf(of, 'JsonInclude', 'JsonSerialize')
  const said = mark && (namedArgument(mark.args, 'include') ?? argumentOf(mark, 'value'))
  if (!said) return mark?.name === 'JsonInclude' ? 'nothing' : undefined
  return omitsOfBean(JSON.stringify(said))
}

/** What Jackson leaves out by one of its rules: `NON_NULL`, `non_empty` */
export function omitsOfBean(rule: string): Omits | undefined {
  const [, always, empty, usual, none] =
    /\b(?:(always)|non[-_]?(?:(empty)|(default)|(null|absent)))\b/i.exec(rule) ?? []
  return always ? 'nothing' : empty ? 'empty' : usual ? 'usual' : none ? 'null' : undefined
}

export const isPrimitive = (type: Type | undefined): boolean =>
  type?.is === 'named' && /^(?:int|long|double|float|short|byte|char|boolean)$/.test(type.name)

/** What a store never has without a value, or fills itself. */
const isFilled =
  /^(?:Not(?:Null|Blank|Empty)|Non[nN]ull|(?:Embedded|Table|Mongo)?Id|Version|Created(?:Date|By)|(?:Creation|Update)Timestamp|(?:One|Many)ToMany|ElementCollection)$/

/** Whether an answer may have null there: `String note` of which nothing else is said. */
export function mayBeNull({ name, type, value, marks }: Field): boolean {
  if (marks.some(({ name }) => name === 'Nullable')) return true
  const isSaid = marks.some(
    ({ name, args }) =>
      isFilled.test(name) ||
      args.some((one) => /^(?:nullable|optional)$/.test(one.name ?? '') && plain(one.value) === false),
  )
  const isNull = value?.is === 'constant' && value.value === null
  return !isPrimitive(type) && !isSaid && name !== 'id' && (!value || isNull)
}

/**
 * What Hibernate fetches only when it is asked for: lists, unless they are `EAGER`, and others that are `LAZY`. Whoever
 * writes such a field in a way of its own asks for it.
 */
export function isFetchedLater(field: Field): boolean {
  const relation = markOf(field, 'OneToMany', 'ManyToMany', 'ElementCollection', 'OneToOne', 'ManyToOne')
  if (!relation || namedArgument(markOf(field, 'JsonSerialize')?.args ?? [], 'using')) return false
  const fetch = JSON.stringify(namedArgument(relation.args, 'fetch') ?? '')
  return relation.name.endsWith('ToOne') ? fetch.includes('"LAZY"') : !fetch.includes('"EAGER"')
}

/** `@NotNull Integer rows = 10`: a request that leaves it out fulfils that. */
export function isFulfilledWithout({ value }: Field, constraint: Mark): boolean {
  if (!value || (value.is === 'constant' && value.value === null)) return false
  const text = plain(value)
  return constraint.name === 'NotNull' || (typeof text === 'string' && text.trim() !== '')
}
