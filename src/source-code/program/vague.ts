import type { Type } from '../code'

const vague =
  /^(?:any|unknown|object|Object|void|never|Task|ValueTask|ActionResult|interface\{\}|error|mixed|array|dynamic|JSONObject|JSONArray|JsonObject|JsonArray|JsonObjectBuilder|JsonArrayBuilder|ArrayNode|var|Any|None|null|undefined|IActionResult|IResult|impl [\w:]+|self|static|Self|this|\\?stdClass)$/

const holdsAll = /^(?:array|mixed|object|any|unknown|[dD]ict|Any)$/

/** A type that says nothing of its values. */
export const isVague = (type: Type): boolean =>
  type.is === 'unknown' ||
  (type.is === 'nullable' && isVague(type.of)) ||
  type.is === 'function' ||
  // `JsonResponse | array`, `str | dict`
  (type.is === 'either' && type.of.some((one) => one.is === 'named' && holdsAll.test(one.name))) ||
  (type.is === 'named' && vague.test(type.name) && type.of.length === 0)
