/*
 * Answers for calls that read or write JSON in Java, as a table from names of calls to handlers. A
 * reader such as `readTree` hands on the input that it was given, so that later calls on the node
 * note names and types on that same input. Where a class is named, the input is marked with it and
 * an instance of the class goes on instead. Writers such as `toJson` wrap their data as
 * `json.text`, together with the library that writes it. Handlers change the contract and its
 * inputs in place, so the order of calls counts.
 */
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { oneOf, outside, plainTextOf, shaped, type Typed, unknown, type Value } from '../program/values'
import { boolean, double, each, integer, string } from '../types/basics'

// Handlers of Java may take a body as text, and read from it what they need.

const classIn = ({ tracer }: Call, value: Value | undefined): Typed | undefined => {
  const one = oneOf(value)
  // A token such as `new TypeReference<List<Car>>() {}` has kept its type arguments, and the first
  // is the class.
  if (one.is === 'outside' && one.path === 'type') return one.types?.[0]
  if (one.is !== 'type') return undefined
  // A plain `Car.class` is called without arguments, just to learn the type of the object that
  // comes of it.
  const made = oneOf(tracer.call(one, [], one.module))
  return made.is === 'object' ? made.type : undefined
}

/** `mapper.readTree(body)`, `JSON.parseObject(body, Car.class)` */
export const parsed: Native = (call) => {
  const { tracer, args } = call
  const one = oneOf(args[0])
  const typed = classIn(call, args[1])
  const { contract } = tracer
  // Text from elsewhere tells nothing of the request, but a named class still tells what comes
  // out.
  if (one.is !== 'input') return typed ? tracer.instance(typed) : unknown
  if (one.input === contract.body) {
    // Types noted for the body so far are dropped before JSON is named, as the text is now known
    // to be JSON.
    contract.bodyTypes.clear()
    contract.bodyAs('application/json')
  }
  // It was a text only on its way here.
  if (one.input.schema?.type === 'string') one.input.schema = undefined
  // Without a class the input itself goes on, so that its parts can still be asked for by name.
  if (!typed) return one
  one.input.typed = typed
  return tracer.instance(typed)
}

/** `node.get("seats").asInt()`, `body.getInteger("seats")` */
const partAs =
  (schema: typeof string | undefined): Native =>
  ({ self, args }) => {
    const one = oneOf(self)
    const name = plainTextOf(args[0])
    if (one.is !== 'input') return unknown
    // With `getInteger("seats")` the part of that name is meant, with a bare `asInt()` the input
    // itself.
    const input = name === undefined ? one.input : one.input.get(name)
    if (schema) input.becomes(schema)
    return { is: 'input', input }
  }

/** `MapUtils.getInteger(parameters, "page", 1)` */
const partOfMap =
  (schema: typeof string): Native =>
  ({ args: [map, ...rest], ...call }) =>
    oneOf(map).is === 'input' ? partAs(schema)({ ...call, self: map, args: rest }) : shaped(schema)

/** A text that holds something as JSON. */
export const jsonText = 'json.text'

/** `gson.toJson(cars)`, `mapper.writeValueAsString(cars)` */
const written =
  (maker: 'gson' | 'jackson'): Native =>
  ({ args: [first, second] }) =>
    // Some are told before how they write.
    outside(jsonText, { maker, data: (second && oneOf(first).is === 'outside' ? second : first) ?? unknown })

export const javaJson: Knowledge['calls'] = {
  'any.toJson': written('gson'),
  ...each(
    'any.writeValueAsString JSON.toJSONString JSONObject.toJSONString JSONUtil.toJsonStr JsonUtils.toJson',
    written('jackson'),
  ),
  // `new TypeReference<List<Car>>() {}`
  ...each('TypeReference TypeToken', (({ types }) => outside('type', { types })) as Native),
  ...each(
    'any.readTree any.readValue any.convertValue any.fromJson any.deserialize JSON.parseObject JSONObject.parseObject JSON.parse JSONUtil.parseObj JsonParser.parseString',
    parsed,
  ),
  ...methodsOf(['MapUtils', 'MapUtil'], {
    ...each('getString getStr', partOfMap(string)),
    ...each('getInteger getIntValue getInt getLong getLongValue getShort', partOfMap(integer)),
    ...each('getDouble getDoubleValue getFloat', partOfMap(double)),
    ...each('getBoolean getBooleanValue getBool', partOfMap(boolean)),
  }),
  ...methodsOf(['input'], {
    ...each(
      'path findValue getJSONObject getJSONArray getAsJsonObject getAsJsonArray opt',
      partAs(undefined),
    ),
    ...each('asText textValue getAsString optString', partAs(string)),
    ...each(
      'asInt asLong intValue longValue getInteger getInt getIntValue getLong getLongValue getAsInt getAsLong optInt',
      partAs(integer),
    ),
    ...each('asDouble doubleValue getDouble getBigDecimal getAsDouble getAsBigDecimal', partAs(double)),
    ...each('asBoolean booleanValue getBoolean getBooleanValue getAsBoolean optBoolean', partAs(boolean)),
    elements: ({ self }: Call) => self,
  }),
}
