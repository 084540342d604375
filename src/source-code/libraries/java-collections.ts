/*
 * Follows Java maps as objects that change in place: `members` has the values with known names,
 * `each` what may be under other names, and `open` says that more may be there. Constructors make
 * such an object, puts fill it, and reads and views take from it what was put before. Collecting a
 * stream turns the items of a list into an object of the same form, or into a text, a number or
 * the list itself.
 */
import { keep } from '../program/builtins'
import { type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  constant,
  eitherOf,
  isKnown,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, integer, string } from '../types/basics'

// Maps of Java, which many programs fill one by one, and what becomes of streams.

const maps = ['HashMap', 'LinkedHashMap', 'TreeMap', 'ConcurrentHashMap', 'ConcurrentSkipListMap']

/** `new HashMap<>(16)` */
const isSize = (one: Value) => one.is === 'constant' || one.is === 'shaped'

/**
 * The second type argument tells what the values are: `new HashMap<String, Car>()` starts with a
 * `Car` as `each`.
 */
const made: Native = ({ types, tracer, args: [other] }) => {
  const one = oneOf(other)
  const held = types[1] && tracer.instance(types[1])
  // The members are copied, so that filling this map leaves the other one as it was. A size says
  // nothing of the content, but another argument that isn't an object may bring unknown names and
  // opens the map.
  return {
    is: 'object',
    members: new Map(membersOf(one)),
    doubts: tracer.doubts,
    ...(isKnown(held) && { each: held }),
    ...(other && one.is !== 'object' && !isSize(one) && { open: true }),
  }
}

/** What only the running program chooses is no name: `sizes.put(isSmall ? "small" : "large", 1)` */
const nameIn = (key: Value | undefined): string | undefined =>
  key?.is === 'either' ? undefined : textOf(key)

/** `answer.put("total", total)`; what is put there on some ways alone may be missing. */
export const putInMap: Native = (call) => {
  // The object itself is changed, since later reads look at the same one.
  const [one, name] = [oneOf(call.self), nameIn(call.args[0])]
  const [, value = unknown] = call.args
  if (one.is !== 'object') return unknown
  // `byName.put(car.getName(), car)`
  if (name === undefined) {
    // `each` gathers values only while no member has a name and the value is known; otherwise the
    // map is just marked as open.
    if (one.members.size > 0 || !isKnown(value)) one.open = true
    else one.each = eitherOf([value, one.each])
  } else keep(call, one, name, value)
  // In Java, `put` gives the value that was there before, not the map.
  return unknown
}

const putAll: Native = (call) => {
  const [one, more] = [oneOf(call.self), oneOf(call.args[0])]
  if (one.is !== 'object') return unknown
  for (const [name, value] of membersOf(more)) keep(call, one, name, value)
  // Once open, a map stays open; a source that is no object may have brought any names.
  one.open ||= more.is !== 'object' || more.open === true
  return unknown
}

const get: Native = ({ self, args: [key, other] }) => {
  // An `Optional` of a map
  if (!key) return self
  const [one, name] = [oneOf(self), textOf(key)]
  if (one.is !== 'object') return unknown
  // `tellers.get(error.getClass())` may be any of them.
  const found = name === undefined ? eitherOf([...one.members.values()]) : one.members.get(name)
  // For `getOrDefault("size", 1)` both the stored value and 1 are possible. `each` goes before
  // null, because a value put under an unknown name may be the one asked for.
  if (isKnown(found) || one.each || other) return eitherOf([isKnown(found) ? found : one.each, other])
  // A key that was never put there gives null.
  return name !== undefined && one.members.size > 0 && !one.open ? constant(null) : unknown
}

/** `cars.stream().collect(Collectors.groupingBy(Car::getName))` */
const collect: Native = ({ self = unknown, args: [how], tracer, module }) => {
  const one = oneOf(how)
  // Collectors that aren't listed in `collectors`, such as `toList`, leave the name empty, and the
  // stream then stays the list it was.
  const name = one.is === 'outside' && one.path === 'collector' ? String(one.data) : ''
  const items = tracer.itemsOf(self)
  if (name === 'joining') return shaped(string)
  if (name === 'counting') return shaped(integer)
  if (!name) return self
  const isMap = /^to\w*Map$/.test(name)
  // Only the `to…Map` collectors have a function for the value in second place; for `groupingBy`,
  // `change` stays undefined.
  const [key, change] = one.is === 'outside' && isMap ? (one.args ?? []) : []
  const from = oneOf(self)
  // Names are worked out only for a closed list, where each item is one entry; an item of an open
  // list may stand for many.
  const names =
    key && from.is === 'list' && !from.open
      ? items.map((item) => textOf(tracer.call(key, [item], module)))
      : []
  // Two cars named `a` and `b` give an object with these two members. One unknown name is enough
  // to give up all names and describe the values by `each`.
  if (change && names.length > 0 && !names.includes(undefined))
    return object(items.map((item, at) => [names[at]!, tracer.call(change, [item], module)]))
  // Without a function for the value, as in `groupingBy`, each entry holds a list of the items.
  const held = change ? eitherOf(items.map((item) => tracer.call(change, [item], module))) : list(items, true)
  return { is: 'object', members: new Map(), ...(isKnown(held) ? { each: held } : { open: true }) }
}

/** What a map holds, each with its name where that is known. */
function entriesIn(self: Value | undefined): [Value, Value][] {
  const one = oneOf(self)
  // One unknown pair is given rather than none, so that a function handed to `forEach` is still
  // traced.
  if (one.is !== 'object') return [[unknown, unknown]]
  const known = [...one.members].map(([name, value]): [Value, Value] => [text(name), value])
  // An empty map gives one pair as well: some string, and what `each` says of the values.
  return known.length > 0 ? known : [[shaped(string), one.each ?? unknown]]
}

/** One that is known by its type alone stands for any number. */
const isAny = (self: Value | undefined): boolean => {
  const one = oneOf(self)
  return one.is !== 'object' || one.members.size === 0 || one.open === true
}

const entry = 'java.Entry'
/**
 * Each view is built from `entriesIn` when it is called, so it shows what was put up to then. The
 * lists are open where one item may stand for many.
 */
const views: Record<string, Native> = {
  entrySet: ({ self }) =>
    list(
      entriesIn(self).map((data) => outside(entry, { data })),
      isAny(self),
    ),
  keySet: ({ self }) =>
    list(
      entriesIn(self).map(([name]) => name),
      isAny(self),
    ),
  values: ({ self }) =>
    list(
      entriesIn(self).map(([, value]) => value),
      isAny(self),
    ),
  forEach: ({ self, args: [each = unknown], tracer, module }) => {
    for (const [name, value] of entriesIn(self)) tracer.call(each, [name, value], module)
    return unknown
  },
}
/**
 * Place 0 of the pair that `entrySet` stored is the name, place 1 the value.
 */
const partOfEntry =
  (at: 0 | 1): Native =>
  ({ self }) => {
    const one = oneOf(self)
    return one.is === 'outside' && one.data ? (one.data as [Value, Value])[at] : unknown
  }

const collectors = 'toMap toConcurrentMap toUnmodifiableMap groupingBy partitioningBy joining counting'.split(
  ' ',
)

/**
 * The methods are listed for `object` too, since that is what `made` returns.
 */
export const javaCollections: Knowledge['calls'] = {
  ...Object.fromEntries(
    collectors.map((name): [string, Native] => [
      `Collectors.${name}`,
      ({ args }) => outside('collector', { args, data: name }),
    ]),
  ),
  ...each(maps.join(' '), made),
  // What Guava and Hutool have for `new HashMap<>()`
  ...each(
    'Maps.newHashMap Maps.newHashMapWithExpectedSize Maps.newLinkedHashMap Maps.newTreeMap Maps.newConcurrentMap MapUtil.newHashMap',
    made,
  ),
  ...methodsOf(['object', ...maps], {
    ...each('put putIfAbsent', putInMap),
    putAll,
    ...each('get getOrDefault', get),
    ...each('containsKey isEmpty', () => shaped(boolean)),
    size: () => shaped(integer),
    ...views,
  }),
  ...methodsOf([entry], { getKey: partOfEntry(0), getValue: partOfEntry(1) }),
  'list.collect': collect,
}
