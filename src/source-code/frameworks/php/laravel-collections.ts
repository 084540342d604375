import { listOf, recordOf } from '../../../base/record'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import {
  eitherOf,
  isKnown,
  list,
  oneOf,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, integer, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { listOfTexts } from './laravel-rules'

// What lists can do here, and results of queries with them.

const itself: Native = ({ self }) => self
const anItem: Native = ({ self = unknown, tracer }) => tracer.itemsOf(self)[0] ?? unknown

/** `$orders->pluck('id')` */
const plucked: Native = ({ self = unknown, args, tracer, module }) => {
  const name = plainTextOf(args[0])
  const [item = unknown] = tracer.itemsOf(self)
  const value = name === undefined ? unknown : tracer.member(item, name, module)
  return args.length > 1 ? named(tracer, value) : list([value], true)
}

/** A map of any names. */
const named = (tracer: Tracing, value: Value): Value =>
  shaped({ type: 'object', additionalProperties: schemasOf(tracer).ofValue(value) })

const keyed: Native = ({ self = unknown, tracer }) => named(tracer, tracer.itemsOf(self)[0] ?? unknown)
const grouped: Native = ({ self = unknown, tracer }) =>
  named(tracer, list([tracer.itemsOf(self)[0] ?? unknown], true))

/** Each function that it is handed changes the whole. */
const piped: Native = ({ self = unknown, args, tracer, module }) =>
  args[0]?.is === 'function' ? tracer.call(args[0], [self], module) : unknown

/** `$cars->makeHidden('price')` gives them without it, and changes them, too. */
const hiding: Native = ({ self = unknown, args, tracer }) => {
  const schemas = schemasOf(tracer)
  const names = new Set(args.flatMap((one) => [...listOfTexts(one), plainTextOf(one) ?? '']))
  const without = (value: Value): Value => {
    const { properties, required, ...rest } = schemas.resolved(schemas.ofValue(value))
    const left = Object.entries(recordOf(properties)).filter(([name]) => !names.has(name))
    const needed = listOf(required).filter((name) => !names.has(String(name)))
    return shaped({
      ...rest,
      properties: Object.fromEntries(left),
      ...(needed.length > 0 && { required: needed }),
    })
  }
  const one = oneOf(self)
  const isList = one.is === 'list'
  const left = isList ? list(one.items.map(without), one.open) : isKnown(one) ? without(one) : unknown
  partlyKnown(tracer).add(self)
  return left
}

/** `$cars->makeVisible('price')` shows more of them than usual. */
const showing: Native = ({ self = unknown, tracer }) => {
  partlyKnown(tracer).add(self)
  return self
}

export const modelCalls: Record<string, Native> = methodsOf(['any', 'list'], {
  makeHidden: hiding,
  ...each('makeVisible append', showing),
})

export const collectionCalls: Record<string, Native> = methodsOf(['list'], {
  ...each(
    'take skip sortByDesc sortDesc reject where whereIn whereNotIn whereNotNull whereNull except only forPage tap load loadMissing toBase diff intersect shuffle all nth collect prepend each unique whenNotEmpty',
    itself,
  ),
  ...each('firstWhere random sole', anItem),
  merge: ({ self, args }: Call) => {
    const [one, other] = [oneOf(self), oneOf(args[0])]
    return one.is === 'list' && other.is === 'list'
      ? list([...one.items, ...other.items], true)
      : eitherOf([self, args[0]])
  },
  pluck: plucked,
  ...each('keyBy', keyed),
  ...each('groupBy', grouped),
  pipe: piped,
  ...each('sum avg average', () => shaped(number)),
  ...each('implode', () => shaped(string)),
  ...each('isNotEmpty', () => shaped(boolean)),
  ...each('search', () => shaped(integer)),
})
