/*
 * Tells what comes out of calls on lists, and of a few on single models. Nothing is computed: the
 * first item that the tracer finds stands for all of them, so a filter or a sort gives back the
 * list itself, and a lookup gives that item. Calls that change the shown members lay new ones over
 * the old row, and calls that end in a number or a text give just its type. The tables at the end
 * are spread into the requests that models know.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  eitherOf,
  isKnown,
  list,
  object,
  oneOf,
  plainTextOf,
  shaped,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { boolean, each, integer, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { classOf } from '../marks'
import { isModel } from './laravel-models'
import { changed } from './laravel-queries'
import { listOfTexts } from './laravel-rules'

// What lists can do here, and results of queries with them.

const itself: Native = ({ self }) => self
/**
 * Without an item there is nothing to go by, and the result is unknown.
 */
const anItem: Native = ({ self = unknown, tracer }) => tracer.itemsOf(self)[0] ?? unknown

/** `$orders->pluck('id')` */
const plucked: Native = ({ self = unknown, args, tracer, module }) => {
  // `pluck('name', 'id')` has a second argument and gives a map, whose keys aren't told.
  // `pluck('name')` gives a list.
  const name = plainTextOf(args[0])
  const [item = unknown] = tracer.itemsOf(self)
  const value = name === undefined ? unknown : tracer.member(item, name, module)
  return args.length > 1 ? named(tracer, value) : list([value], true)
}

/** A map of any names. */
const named = (tracer: Tracing, value: Value): Value =>
  shaped({ type: 'object', additionalProperties: schemasOf(tracer).ofValue(value) })

/**
 * Keys depend on data, so only the values are described: here one item for each key, below a list
 * of them.
 */
const keyed: Native = ({ self = unknown, tracer }) => named(tracer, tracer.itemsOf(self)[0] ?? unknown)
const grouped: Native = ({ self = unknown, tracer }) =>
  named(tracer, list([tracer.itemsOf(self)[0] ?? unknown], true))

/** Each function that it is handed changes the whole. */
const piped: Native = ({ self = unknown, args, tracer, module }) =>
  args[0]?.is === 'function' ? tracer.call(args[0], [self], module) : unknown

/** `$cars->makeHidden('price')` changes each of them. */
const shownWith =
  (memberOf: (row: Value, name: string, call: Call) => Value): Native =>
  (call) => {
    const { self = unknown, args } = call
    // Names come as one list or one by one: `append(['total', 'tax'])` and `append('total',
    // 'tax')` give the same two.
    const names = args.flatMap((one) => [...listOfTexts(one), ...[plainTextOf(one) ?? []].flat()])
    const change = (row: Value): Value => ({
      ...object(names.map((name) => [name, memberOf(row, name, call)])),
      like: [row],
    })
    const one = oneOf(self)
    if (names.length === 0 || !isKnown(one)) return unknown
    // A list is changed row by row, a single model as a whole.
    return changed(call, one.is === 'list' ? { ...one, items: one.items.map(change) } : change(one))
  }

/** `$order->prepend($id, 'id')` puts a member first; whatever has no name goes into the list. */
const prepended: Native = ({ self = unknown, args }) => {
  const name = plainTextOf(args[1])
  const [value = unknown] = args
  const one = oneOf(self)
  return one.is === 'list' || name === undefined ? one : { ...object([[name, value]]), like: [one] }
}

/** `$order->only(['id', 'name'])` */
export const chosen: Native = ({ self = unknown, args, tracer, module }) => {
  // An answer needs names that can be read and a model to take them from; otherwise this gives
  // undefined, not an unknown value.
  const names = args.flatMap((one) => [...listOfTexts(one), ...[plainTextOf(one) ?? []].flat()])
  const type = classOf(tracer, self)
  if (names.length === 0 || !type || !isModel(tracer, type.code, type.module)) return undefined
  return object(names.map((name) => [name, tracer.member(self, name, module)]))
}

export const modelCalls: Record<string, Native> = methodsOf(['any', 'list'], {
  prepend: prepended,
  ...each('sortKeys sortKeysDesc', itself),
  makeHidden: shownWith(() => unset),
  ...each(
    'makeVisible append',
    shownWith((row, name, { tracer, module }) => tracer.member(row, name, module)),
  ),
})

/**
 * Conditions don't change what an item looks like, so those calls may return what they got.
 */
export const collectionCalls: Record<string, Native> = methodsOf(['list'], {
  ...each(
    'take skip sortByDesc sortDesc reject where whereIn whereNotIn whereNotNull whereNull except only forPage tap toBase diff intersect shuffle all nth collect each unique whenNotEmpty',
    itself,
  ),
  ...each('firstWhere random sole', anItem),
  merge: ({ self, args }: Call) => {
    const [one, other] = [oneOf(self), oneOf(args[0])]
    // Items of both lists are kept, as they may differ in shape. If one side is no list, the
    // result is either of the two.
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
