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

/** `get(string $key): string|array|null` of translations and settings: mostly a text. */
export const mayBeText = (type: Type): boolean =>
  type.is === 'nullable'
    ? type.of.is === 'either' && mayBeText(type.of)
    : type.is === 'either' &&
      type.of[0]?.is === 'named' &&
      type.of[0].name === 'string' &&
      type.of.every((one) => one.is === 'named' && /^(?:string|array|false)$/.test(one.name))

/** `Promise<Partial<User>>`: what is written out says which parts. */
export const saysPartly = (type: Type): boolean =>
  type.is === 'named' && (type.name === 'Promise' ? type.of.some(saysPartly) : type.name === 'Partial')

/** `Promise<T>`, where nobody says what `T` is */
export const saysOneOf = (type: Type, names: readonly string[]): boolean =>
  type.is === 'nullable'
    ? saysOneOf(type.of, names)
    : type.is === 'named' &&
      (type.name === 'Promise' ? type.of.some((one) => saysOneOf(one, names)) : names.includes(type.name))

/** `Promise<object>` of a script */
export const saysOnlyObject = (type: Type): boolean =>
  type.is === 'named' && (type.name === 'Promise' ? type.of.some(saysOnlyObject) : type.name === 'object')

/** `dict`, `dict[str, Any] | None` and `list[dict]` of Python */
export const saysDict = (type: Type): boolean =>
  type.is === 'nullable'
    ? saysDict(type.of)
    : type.is === 'named' &&
      (/^[lL]ist$/.test(type.name)
        ? type.of.some(saysDict)
        : /^[dD]ict$/.test(type.name) && type.of.slice(1).every(isVague))

/** `void Resume()`, `async Task ResumeAsync()` */
export const givesNothing = (type: Type): boolean =>
  type.is === 'named' && type.of.length === 0 && /^(?:void|Task|ValueTask)$/.test(type.name)

/** `Page<?>` */
export const holdsAny = (type: Type): boolean =>
  type.is === 'named' && type.of.some((one) => one.is === 'unknown')
