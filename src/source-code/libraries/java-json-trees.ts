/*
 * Follows JSON objects and lists that Java code builds by chained calls. What is made here is
 * marked in `trees`, and the methods ask for that mark first: a marked value is changed in place
 * and given back, so that the chain goes on, while others get undefined. Writing a tree as text
 * keeps the tree as data beside it.
 */
import { keep } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { addTo, list, oneOf, outside, textOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { putInMap } from './java-collections'
import { jsonText, parsed } from './java-json'

// JSON that code puts together member by member: `new JSONObject().put("id", car.getId())`.

/** What such objects and lists hold: their methods give themselves, which those of other maps and lists don't. */
const trees = new WeakSet<object>()

/**
 * The mark is on the map or array inside, not on the value around it, so another value with the
 * same content is still recognised. Putting a new map or array in its place would lose the mark.
 */
const heldIn = (one: Value): object =>
  one.is === 'object' ? one.members : one.is === 'list' ? one.items : one

const noted = (made: Value): Value => {
  trees.add(heldIn(made))
  return made
}

const treeOf = ({ self }: Call): Value | undefined => {
  const one = oneOf(self)
  return trees.has(heldIn(one)) ? one : undefined
}

const makeObject: Native = ({ tracer, args }) => {
  const from = oneOf(args[0])
  // A new map is needed here: with a shared one, the plain map handed over would be marked as a
  // tree, too.
  return noted({
    is: 'object',
    members: new Map(from.is === 'object' ? from.members : []),
    doubts: tracer.doubts,
    ...(from.is === 'object' && from.open && { open: true }),
  })
}

const makeList: Native = ({ args }) => {
  const from = oneOf(args[0])
  return noted(from.is === 'list' ? list([...from.items], from.open) : list([]))
}

/** `new JSONObject(text)` reads one, `new JSONObject(map)` and `new JSONObject(16)` make one. */
const constructed =
  (make: Native): Native =>
  (call) => {
    const { is } = oneOf(call.args[0])
    // A map, a list or a size such as 16 starts a new tree; a text or anything else is left to
    // `parsed`.
    return call.args.length === 0 || /^(?:object|list|constant)$/.test(is) ? make(call) : parsed(call)
  }

/** Packages that leave out a member which is null. */
const leavesOutNull = /^org\.(?:json|codehaus\.jettison)\b/

/** Texts, numbers and objects that are made on the spot, and `long` or `boolean` */
function isSurelyThere(value: Value): boolean {
  if (value.is === 'constant') return value.value !== null
  if (value.is === 'instance') {
    const { type } = value.typed
    // Primitive types of Java have lowercase names: `long` can't be null, `Long` can.
    return type.is === 'named' && /^[a-z]+$/.test(type.name)
  }
  return /^(?:text|object|list)$/.test(value.is) || (value.is === 'shaped' && value.schema.type === 'boolean')
}

const put: Native = (call) => {
  const [one, name] = [treeOf(call), textOf(call.args[0])]
  const [, value = unknown] = call.args
  // The last argument is what is added, so `add(car)` and `put(0, car)` both add the car.
  if (one?.is === 'list') addTo(one, call.args.slice(-1))
  if (one?.is !== 'object') return one
  // An unknown name can't become a member, but the object may now have more than is listed.
  if (name === undefined) one.open = true
  else {
    keep(call, one, name, value)
    // With an import from `org.json`, a `String` from a getter makes its member optional, while a
    // `long` or a text written in the code doesn't.
    const mayBeMissing =
      !isSurelyThere(oneOf(value)) && call.module.code.imports.some(({ from }) => leavesOutNull.test(from))
    if (mayBeMissing) one.optional = new Set([...(one.optional ?? []), name])
  }
  return one
}

/** `node.putObject("owner")`, `cars.addObject()`: what is made there is filled next. */
const putMade =
  (make: Native): Native =>
  (call) => {
    if (!treeOf(call)) return undefined
    // The arguments are left out, or else `owner` in `putObject("owner")` would be taken as the
    // source to copy from.
    const made = make({ ...call, args: [] }) ?? unknown
    // The new value goes last, where `put` looks for it: after the name for an object, alone for
    // `addObject()`.
    put({ ...call, args: [...call.args, made] })
    // Unlike `put`, this gives the new part and not the tree around it, so the next call in the
    // chain fills that part.
    return made
  }

const written: Native = (call) => {
  const data = treeOf(call)
  return data && outside(jsonText, { data })
}

/**
 * For `object.put` the order matters: `put` gives undefined for a map that isn't marked, and only
 * then `putInMap` fills it and answers as a Java map does.
 */
export const javaJsonTrees: Knowledge['calls'] = {
  ...each('JSONObject JsonObject', constructed(makeObject)),
  ...each('JSONArray JsonArray', constructed(makeList)),
  ...each(
    'any.createObjectNode any.objectNode Json.createObjectBuilder Dict.create ImmutableMap.builder',
    makeObject,
  ),
  ...each('any.createArrayNode any.arrayNode Json.createArrayBuilder', makeList),
  ...each('any.valueToTree any.toJsonTree JSON.toJSON', (({ args }) => args[0]) as Native),
  ...methodsOf(['object', 'list'], {
    ...each('putObject addObject', putMade(makeObject)),
    ...each('putArray addArray', putMade(makeList)),
    ...each('toString toJSONString encode toPrettyString', written),
    build: treeOf,
  }),
  ...methodsOf(['object'], each('set add addProperty putOpt putOnce putPOJO fluentPut', put)),
  'object.put': (call) => put(call) ?? putInMap(call),
  'list.put': put,
}
