/*
 * Matches a pattern against what is known of a value and answers true, false, or undefined where
 * that can't be told. Patterns inside are matched by the same function, and names go into the
 * given map on the way, even if the answer turns out false. A caller that may drop a branch
 * therefore matches on a copy of its names.
 */
import type { Syntax } from '../../../syntax'
import { isError, type Names, type Thing, unsure } from './things'

/** Whether a pattern fits a thing; names what it holds. */
export function fits(names: Names, pattern: Syntax | undefined, thing: Thing): boolean | undefined {
  if (!pattern) return undefined
  switch (pattern.type) {
    case 'match_pattern':
    case 'ref_pattern':
    case 'mut_pattern':
    case 'reference_pattern':
      return fits(
        names,
        pattern.children.findLast((one) => one.type !== 'mutable_specifier'),
        thing,
      )
    case 'or_pattern': {
      const all = pattern.children.map((one) => fits(names, one, thing))
      // All alternatives are matched, with no stop at the first hit, so each can set its names.
      return all.includes(true) ? true : all.every((one) => one === false) ? false : undefined
    }
    case 'tuple_struct_pattern': {
      const name = pattern.get('type')?.text.split('::').at(-1) ?? ''
      const [inner] = pattern.children.filter((one) => one.field !== 'type')
      const isGood = /^(?:Some|Ok|Success)$/.test(name)
      if (!isGood && !/^(?:Err|Error|Failure|Forward)$/.test(name)) {
        fits(names, inner, unsure)
        return undefined
      }
      // isError looks into `of`, so an `Ok` that holds a refusal counts as bad and `Ok(page)`
      // doesn't fit it.
      const isBad = thing.is === 'none' || isError(thing)
      if (isGood) {
        const fitsInner = fits(names, inner, thing.of ?? unsure)
        return isBad ? false : thing.of ? fitsInner : undefined
      }
      // The name in `Err(error)` keeps the error itself, so a later `return Err(error)` can still
      // be known as a refusal.
      fits(names, inner, isError(thing) || thing.fields?.has('?') ? thing : unsure)
      return isError(thing) ? true : thing.of ? false : undefined
    }
    case 'identifier':
    case '_':
      if (pattern.text === 'None')
        return thing.is === 'none' ? true : thing.of || isError(thing) ? false : undefined
      names.set(pattern.text, thing)
      return true
    case 'boolean_literal':
      return thing.is === 'true' || thing.is === 'false' ? thing.is === pattern.text : undefined
    case 'tuple_pattern':
    case 'struct_pattern': {
      // `match (request.cookie("key"), headers.get("key")) { (None, None) => … }`
      if (thing.items && pattern.type === 'tuple_pattern') {
        // `(None, Some(_))` against nothing and an unknown value gives true and undefined, so
        // undefined as a whole.
        const all = pattern.children.map((one, at) => fits(names, one, thing.items?.[at] ?? unsure))
        return all.includes(false) ? false : all.includes(undefined) ? undefined : true
      }
      // `let (request, payload) = service_request.parts_mut();`
      const part = pattern.type === 'tuple_pattern' && thing.is === 'request' ? thing : unsure
      for (const one of pattern.children) if (one.type === 'identifier') names.set(one.text, part)
      return true
    }
    default:
      return pattern.text === '_' ? true : undefined
  }
}
