/*
 * Answers for JavaScript's global functions, for methods of its built-in types and for packages
 * such as lodash, and notes what a call tells of the request. Some handlers work out the result
 * from known data, others run the callback that they are handed through `tracer.call`. Several
 * write to shared state: to the contract, to the inputs themselves and to `tracer.thrown`. Tests
 * such as `typeof` are decided where the possible values agree, and are otherwise some boolean.
 * Lists are left open where more items may come than are known.
 */
import { listOf, recordOf } from '../../base/record'
import { anItem, becomes, entriesOf, itself, mergedObject, tested } from '../program/builtins'
import { withFirst } from '../program/given-arguments'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import {
  allOf,
  asText,
  constant,
  dataInText,
  decided,
  eitherOf,
  hole,
  isKnown,
  isUndefined,
  itemsOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  unset,
  type Value,
  wholesIn,
} from '../program/values'
import { each } from '../types/basics'
import { schemasOf } from '../types/schemas'
import { lengthOfText, scriptTexts } from './script-texts'

const required: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  // A module of the program is looked for first, then a file of data, and what is neither becomes
  // an outside thing under its name.
  const other = tracer.names.moduleAt(name, module)
  if (!other) return tracer.names.dataAt(name, module) ?? outside(name)
  // What the module exports as a whole goes before the module itself.
  return tracer.names.exported(other, '*', 'value') ?? { is: 'module', modules: [other] }
}

/** `await import('./users')` */
const imported: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  const other = name === undefined ? undefined : tracer.names.moduleAt(name, module)
  // Unlike `require` above, a dynamic import has the module run at this point, before it is handed
  // on.
  if (other) tracer.run(other)
  if (other) return { is: 'module', modules: [other] }
  return name === undefined ? unknown : (tracer.names.dataAt(name, module) ?? outside(name))
}

/** What a file gives to those who import all of it is an object, too, and so is a thing of which only the type is known. */
function opened({ tracer, args: [of], module }: Call): Value | undefined {
  const one = oneOf(of)
  const schemas = schemasOf(tracer)
  const names =
    one.is === 'module'
      ? one.modules.flatMap((each) => tracer.names.membersOf(each))
      : one.is === 'instance' || one.is === 'shaped'
        ? Object.keys(recordOf(schemas.resolved(schemas.ofValue(one)).properties))
        : []
  // Where no names are found, the value comes back as it was. Callers rely on this, as inputs,
  // lists and plain objects pass through here unchanged.
  return names.length > 0 ? object(names.map((name) => [name, tracer.member(one, name, module)])) : of
}

/** `_.each(routes, (route, name) => …)` goes through lists and objects alike. */
const through = (call: Call): Value[] => {
  const { tracer, args, module } = call
  const of = oneOf(opened(call))
  // Pairs have the value first and the name or index second, in the order in which callbacks take
  // them. Known members go first; a map with nothing but a type for its values gives one pair,
  // whose key is a hole; anything else is gone through as a list.
  const pairs =
    of.is === 'object' && of.members.size > 0
      ? [...of.members].map(([name, value]) => [value, text(name)])
      : // `new Map<string, User>()`, of whose keys only the running program knows
        of.is === 'object' && of.each
        ? [[of.each, text(hole('key'))]]
        : tracer.itemsOf(of).map((value, index) => [value, constant(index)])
  // The results stay in the order of the pairs, which `map` relies on when it makes them a list.
  return pairs.map((pair) => tracer.call(args[1] ?? unknown, pair, module))
}

/** Of a value that only its schema is known of, its kind is. */
function alike(tracer: Tracing, one: Value): Value {
  const schemas = schemasOf(tracer)
  const { type, properties } =
    one.is === 'shaped' || one.is === 'instance' ? schemas.resolved(schemas.ofValue(one)) : {}
  // An empty list, object or text will do, because the tests that follow ask for the kind and not
  // for the content. A number or boolean known by its schema stays as it is, and so leaves the
  // test undecided.
  if (type === 'array') return list([])
  return properties ? object([]) : type === 'string' ? text('') : one
}

/** Whether all that a value may be is of this kind, or none of it. */
function agreed(tracer: Tracing, value: Value | undefined, test: (one: Value) => boolean): Value {
  // While the contract is answering, no such test is decided.
  if (tracer.contract.isAnswering) return shaped({ type: 'boolean' })
  const all = allOf(value).map((one) => alike(tracer, one))
  // An input or an unknown thing among the values leaves the test open, and so does having no
  // values at all.
  const isKnownWhole =
    all.length > 0 && all.every(({ is }) => /^(?:list|object|text|function|constant)$/.test(is))
  const [first, ...others] = all.map(test)
  // For `isArray`, two lists are decided as true and two texts as false, while a list or a text
  // gives just some boolean.
  return isKnownWhole && others.every((one) => one === first)
    ? decided(first === true)
    : shaped({ type: 'boolean' })
}

const isA =
  (kind: string): Native =>
  ({ tracer, args: [of] }) =>
    agreed(tracer, of, ({ is }) => is === kind)

/**
 * A list counts as `object`, as `typeof` says of arrays. Constants are missing here because the
 * type of their own `value` is taken instead.
 */
const kinds: Partial<Record<Value['is'], string>> = {
  text: 'string',
  function: 'function',
  list: 'object',
  object: 'object',
}

/** `typeof name === 'string'`: such a test tells the type of an input, as `String(name)` does. */
const isOfType: Native = ({ tracer, args: [of, name] }) => {
  const wanted = plainTextOf(name) ?? ''
  const one = oneOf(of)
  // The type is noted on the input itself, so it holds outside the branch that the test guards,
  // too.
  if (one.is === 'input' && /^(?:string|number|boolean)$/.test(wanted)) one.input.becomes({ type: wanted })
  // `unset` is one shared value and is recognised by identity, so it has to be caught before the
  // general test below.
  if (one === unset) return decided(wanted === 'undefined')
  // `typeof headers.get === 'function'` asks what kind of thing that is, and no header of that name.
  const { header, query } = tracer.contract
  if (one.is === 'input' && wanted === 'function')
    for (const { members } of [header, query])
      for (const [name, member] of members) if (member === one.input) members.delete(name)
  return agreed(
    tracer,
    of,
    (each) => (kinds[each.is] ?? typeof (each as { value?: unknown }).value) === wanted,
  )
}

/** `for (const [name, value] of Object.entries(request.body))` takes what has any names. */
function anyIn(value: Value | undefined): Value | undefined {
  const one = oneOf(value)
  // Undefined tells callers to go through the members that are known instead.
  if (one.is !== 'input' || one.input.usual) return undefined
  // The input counts as a map from here on, and its `any` is handed on in place of the values, so
  // that what a loop does with a value is noted there.
  one.input.isMap = true
  return { is: 'input', input: one.input.any }
}

/**
 * The three packages share their handlers, under keys such as `lodash.isArray` and
 * `underscore.map`.
 */
const collections = Object.fromEntries(
  ['lodash', 'lodash-es', 'underscore'].flatMap((name): [string, Native][] => [
    ...Object.entries({
      isArray: 'list',
      isPlainObject: 'object',
      isString: 'text',
      isFunction: 'function',
    }).map(([test, kind]): [string, Native] => [`${name}.${test}`, isA(kind)]),
    ...['each', 'forEach', 'forOwn', 'forIn'].map((one): [string, Native] => [
      `${name}.${one}`,
      (call) => {
        // The calls are made for what they do; the collection itself is the result, so that it can
        // be used further.
        through(call)
        return call.args[0]
      },
    ]),
    ...['map', 'flatMap'].map((one): [string, Native] => [`${name}.${one}`, (call) => list(through(call))]),
  ]),
)

/** `Object.assign` changes its first argument in place. */
const assigned: Native = ({ args }) => {
  // A plain object takes over the members of the others, so inputs are marked as passed on just
  // where the target is typed or is no known object.
  const [to, ...rest] = args
  // `Object.assign(settings, request.body)` keeps all that was sent.
  for (const input of to?.is === 'object' && !to.type ? [] : rest.flatMap((one) => wholesIn(one)))
    input.isPassedOn = true
  // Without an object to write to, a new one is made of all arguments. Otherwise the target is
  // changed: `{ a: 1 }` with `{ a: 2, b: 3 }` ends up with `a` as 2 and `b` as 3, and becomes open
  // if the others are.
  if (to?.is !== 'object') return mergedObject(args)
  const { members, open } = mergedObject(rest)
  for (const [name, value] of members) to.members.set(name, value)
  if (open) to.open = true
  return to
}

/** The same for objects within objects: each keeps what the others don't have. */
const merged: Native = ({ args: [first, ...rest] }) => {
  const to = first?.is === 'object' ? first : object([])
  for (const one of rest) mergeInto(to, oneOf(one))
  return to
}

function mergeInto(to: Located<'object'>, from: Value): void {
  // Something that isn't fully known may bring further names, so the target is open from then on.
  if (from.is !== 'object' || from.open) to.open = true
  if (from.is !== 'object') return
  for (const [name, value] of from.members) {
    const [own, other] = [oneOf(to.members.get(name)), oneOf(value)]
    // Merging goes deeper where both sides have an object under the name. `{ db: { host } }` and
    // `{ db: { port } }` give a `db` with both, while in other cases the later value replaces the
    // earlier one.
    const both = own.is === 'object' && other.is === 'object' ? object(own.members) : undefined
    if (both) mergeInto(both, other)
    to.members.set(name, both ?? value)
  }
}

/** `users.find((one) => one.id === id)`; a store's `users.find({ id })` is something else. */
const ofTest =
  (result: Native): Native =>
  (call) =>
    call.args[0]?.is === 'function' ? tested(result)(call) : undefined

/** Whether a value surely has a member, or surely none of that name. */
function hasOwn(tracer: Tracing, one: Value, name: string | undefined): boolean | undefined {
  if (name === undefined) return undefined
  // A closed object answers both ways. One that is open, has a prototype in `like` or has values
  // under unknown keys can't rule a name out.
  if (one.is === 'object' && !one.open && !one.like && !one.each) return one.members.has(name)
  if (one.is !== 'shaped' && one.is !== 'instance') return undefined
  const schemas = schemasOf(tracer)
  // A required property is surely there. Any other may be there or not, so the answer is undefined
  // and never false.
  return listOf(schemas.resolved(schemas.ofValue(one)).required).includes(name) || undefined
}

export const scriptLibrary: Knowledge = {
  calls: {
    ...scriptTexts,
    // An unknown thing that is asked so is mostly a list, and no wrapper of the test.
    ...methodsOf(['any'], {
      ...each(
        'some every',
        tested(() => shaped({ type: 'boolean' })),
      ),
      ...each(
        'findIndex findLastIndex',
        tested(() => shaped({ type: 'integer' })),
      ),
      ...each('filter sort', ofTest(itself)),
      ...each('find findLast', ofTest(anItem)),
    }),
    'function.bind': ({ self, args: [, ...given] }) => {
      // The pattern above drops the first argument, which is `this`: `f.bind(null, 1)` gives `f`
      // with 1 as its first argument.
      const one = oneOf(self)
      return one.is === 'function' ? withFirst(one, given) : self
    },
    require: required,
    typeof: isOfType,
    import: imported,
    ...each('Number parseFloat', becomes({ type: 'number' })),
    ...each('parseInt Number.parseInt BigInt', becomes({ type: 'integer' })),
    // `Boolean(route.body)`, where the route has none
    Boolean: (call) =>
      isUndefined(call.args[0])
        ? { is: 'constant', value: false, isSure: true }
        : becomes({ type: 'boolean' })(call),
    'Array.isArray': (call) => {
      const one = oneOf(call.args[0])
      // Asking hints that the input may be a list, which is noted before the test. The test itself
      // stays undecided for an input.
      if (one.is === 'input') one.input.resembles(list([]))
      return isA('list')(call)
    },
    // The target stands for the proxy, so its traps are not followed.
    Proxy: ({ args }) => args[0],
    RegExp: ({ args }) => outside('pattern', { args }),
    // `jwt({ secret }).unless({ path: ['/login'] })`: a guard that lets some pass.
    ...each('any.unless express-unless express-unless.unless', ({ self, args }) =>
      outside('unless', { args, ...(self && { self }) }),
    ),
    // `new Set(['/api'])`
    Set: ({ tracer, args: [of] }) => (of ? list([...tracer.itemsOf(of)], !isKnown(of)) : list([])),
    // `new Map<string, User>()`
    Map: ({ types, tracer, args: [of] }) => {
      // `new Map([['a', 1]])` has a list of pairs, which give members by name. Pairs without a
      // readable key or without a value are left out.
      const pairs = itemsOf(of).map(itemsOf)
      const members = pairs.flatMap(([key, value]) => {
        const name = plainTextOf(key)
        return name === undefined || !value ? [] : [[name, value] as const]
      })
      // The second type argument is the type of the values. It is kept in `each`, so that a loop
      // over a map without known keys still has a value to go through.
      return { ...object(members), ...(types[1] && { each: tracer.instance(types[1]) }) }
    },
    // `searchParams.forEach((value, name) => …)`
    'input.forEach': ({ self, args: [does = unknown], tracer, module }) => {
      for (const item of self ? tracer.itemsOf(self) : [])
        tracer.call(does, [item, shaped({ type: 'string' })], module)
      return unknown
    },
    'object.forEach': (call) => {
      // The object is put before the callback, in the order that `through` expects:
      // `routes.forEach(show)` is handled like `_.each(routes, show)`.
      through({ ...call, args: [call.self ?? unknown, ...call.args] })
      return unknown
    },
    Date: becomes({ type: 'string', format: 'date-time' }),
    ...each('Object.entries lodash.entries lodash.toPairs', (call: Call) => {
      const any = anyIn(opened(call))
      // For an input with names of any kind, one pair of some name and `any` stands for the
      // entries, in an open list.
      return any ? list([list([shaped({ type: 'string' }), any])], true) : entriesOf(opened(call))
    }),
    ...each('Object.values lodash.values', (call: Call) => {
      const any = anyIn(opened(call))
      return any ? list([any], true) : list([...membersOf(opened(call)).values()])
    }),
    // `Object.fromEntries(url.searchParams)` has all of a query's parameters.
    'Object.fromEntries': ({ args: [of] }) => {
      const pairs = itemsOf(of).map(itemsOf)
      const members = pairs.flatMap(([key, value]) => {
        const name = plainTextOf(key)
        return name === undefined || !value ? [] : [[name, value] as const]
      })
      // What isn't a list, such as the parameters of a query, goes on unchanged, so that names
      // asked of it later still reach it.
      if (oneOf(of).is !== 'list') return of
      // Two pairs of which one has a readable key give one member and an open object. No pairs at
      // all leave it open as well.
      const isOpen = members.length < pairs.length || pairs.length === 0
      return { ...object(members), ...(isOpen && { open: true }) }
    },
    // `Array.from({ length: 8 }, () => randomUUID())`
    'Array.from': ({ tracer, args: [of = unknown, make], module }) => {
      const isCounted = membersOf(of).has('length')
      if (!make && !isCounted) return of
      // For `{ length: 8 }` one undefined item stands for the eight, so `make` is traced once, and
      // the list is left open below.
      const items = isCounted ? [unset] : tracer.itemsOf(of)
      const made = items.map((one) =>
        make ? tracer.call(make, [one, shaped({ type: 'integer' })], module) : unknown,
      )
      return list(made, isCounted || oneOf(of).is !== 'list')
    },
    // A loop over the names of something unknown is gone through, too.
    ...each('Object.keys lodash.keys', (call: Call) => {
      const of = opened(call)
      const one = oneOf(of)
      // `for (const name in request.body.settings)`
      if (one.is === 'input' && !one.input.usual) {
        // The names come from whoever sends the request, so the input counts as a map and the loop
        // is gone through once with some string.
        one.input.isMap = true
        return list([shaped({ type: 'string' })], true)
      }
      // A known object gives its names, and the list is open if the object is. Anything else gives
      // one unknown name, so that a loop over it still runs.
      return oneOf(of).is === 'object'
        ? list([...membersOf(of).keys()].map(text), (oneOf(of) as Located<'object'>).open)
        : list([unknown], true)
    }),
    ...collections,
    'Object.create': ({ args }) => ({ ...object([]), like: args.slice(0, 1) }),
    ...each('Object.assign lodash.assign lodash.extend', assigned),
    ...each('lodash.merge lodash/merge lodash.mergeWith deepmerge', merged),
    ...each(
      'Object.freeze Promise.resolve structuredClone lodash.clone lodash.cloneDeep util.promisify',
      (({ args }) => args[0]) as Native,
    ),
    ...each('lodash.pick lodash/pick', (({ args, tracer, module }) => {
      // Names may come singly or in lists: `_.pick(user, ['id'], 'name')` takes `id` and `name`.
      // Those that can't be read are left out.
      const names = args
        .slice(1)
        .flatMap((one) => (one.is === 'list' ? one.items : [one]))
        .flatMap((one) => plainTextOf(one) ?? [])
      return object(names.map((name) => [name, tracer.member(args[0] ?? unknown, name, module)] as const))
    }) as Native),
    ...each('process.uptime performance.now Math.random Math.max Math.min', () => shaped({ type: 'number' })),
    ...each('Math.round Math.floor Math.ceil Math.trunc', () => shaped({ type: 'integer' })),
    ...each('crypto.randomUUID node:crypto.randomUUID uuid.v4 uuidv4', () =>
      shaped({ type: 'string', format: 'uuid' }),
    ),
    ...each(
      'Object.prototype.hasOwnProperty.call Object.hasOwn Object.propertyIsEnumerable.call Object.prototype.propertyIsEnumerable.call',
      (({ tracer, args }) => {
        const name = plainTextOf(args[1])
        // The set brings equal answers together. Two times true leaves one answer and is decided,
        // while true and undefined are two and leave the result unknown.
        const found = new Set(allOf(args[0]).map((one) => hasOwn(tracer, one, name)))
        const [has] = found
        return found.size === 1 && has !== undefined ? decided(has) : unknown
      }) as Native,
    ),
    'Promise.all': ({ args }) => args[0],
    // `new Promise((resolve, reject) => …)` comes to what it is resolved with.
    Promise: ({ tracer, args: [executor], module }) => {
      // This array is the `data` of both functions handed to the executor, and `promise.resolve`
      // adds to it. It has to be read after the call, when the traced calls of `resolve` have
      // filled it.
      const found: Value[] = []
      const settles = ['resolve', 'reject'].map((name) => outside(`promise.${name}`, { data: found }))
      if (executor) tracer.call(executor, settles, module)
      return found.length > 0 ? eitherOf(found) : unknown
    },
    'promise.resolve': ({ args: [value], data }) => {
      // `data` is the array of the promise that this `resolve` belongs to. A bare `resolve()` adds
      // nothing.
      if (value) (data as Value[]).push(value)
      return unknown
    },
    'promise.reject': ({ tracer, args: [error] }) => {
      // A rejection goes to the errors thrown and doesn't become part of what the promise comes
      // to.
      if (error) tracer.thrown.push(error)
      return unknown
    },
    'JSON.stringify': ({ args }) => args[0] && asText(args[0]),
    'JSON.parse': ({ tracer: { contract }, args: [written] }) => {
      // `JSON.parse(event.body ?? '{}')`
      const data = allOf(written).flatMap((one) => dataInText(one) ?? [])
      // Where a text can be read as data at once, that is the result, and the steps below, which
      // change the contract, are not reached.
      if (data.length > 0) return eitherOf(data)
      // `JSON.parse(await request.text())`
      const { body } = contract
      const isBody = allOf(written).some((one) => one.is === 'input' && one.input === body)
      // `delete` is true just if plain text had been noted, so a body of another type isn't
      // renamed.
      if (isBody && contract.bodyTypes.delete('text/plain')) contract.bodyAs('application/json')
      // `if (!text.trim()) return undefined`: a text it was only until here.
      if (isBody && !body.isDeclared && body.schema?.type === 'string') body.schema = undefined
      // JSON in a field is a text there.
      if (written?.is === 'input' && written.input.isPart) {
        // The field keeps its type of a string in the contract, and what is inside it stays
        // unknown.
        written.input.becomes({ type: 'string' })
        return unknown
      }
      // The program has put the text together itself.
      if (contract.isStreamed && written?.is !== 'input' && !plainTextOf(written)) {
        // The mark is cleared, so that the next unreadable text to be parsed isn't taken for the
        // body because of it.
        contract.isStreamed = false
        return { is: 'input', input: contract.body }
      }
      // What a column or a setting holds as a text may be anything.
      const isText = allOf(written).some((one) => one.is === 'shaped' && one.schema.type === 'string')
      return isKnown(written) && !isText ? written : unknown
    },
    'Date.now': () => shaped({ type: 'integer' }),
  },
  members: {
    'text.length': lengthOfText,
    'list.length': (self) => {
      const { items, open, isSure } = self as Located<'list'>
      // The number of items is the length just where the list is sure and closed; otherwise it is
      // some integer.
      return isSure && !open ? { is: 'constant', value: items.length, isSure } : shaped({ type: 'integer' })
    },
  },
}
