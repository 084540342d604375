import type { Type } from '../code'

const vague =
  /^(?:any|unknown|object|Object|void|never|Task|ValueTask|ActionResult|interface\{\}|error|mixed|array|dynamic|var|Any|None|null|undefined|IActionResult|IResult|impl [\w:]+|self|static|Self|this)$/

/** A type that says nothing of its values. */
export const isVague = (type: Type): boolean =>
  type.is === 'unknown' ||
  type.is === 'function' ||
  (type.is === 'named' && vague.test(type.name) && type.of.length === 0)
