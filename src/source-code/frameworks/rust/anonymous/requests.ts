/*
 * Answers method calls on a request that shows no sender: a lookup that would tell who it is gives
 * nothing, and is noted in the clues of the walk. The tests run from the address over sessions and
 * parts to extensions and headers, and the first that applies decides. Things inserted into the
 * extensions are kept by their type for the tracer, so a lookup finds them only if the function
 * that inserts them was followed earlier.
 */
import type { TypeCode } from '../../../code'
import type { Tracing } from '../../../program/natives'
import { once } from '../../../program/once'
import type { Located } from '../../../program/values'
import { isForOthers } from '../../../sign-in/names'
import type { Syntax } from '../../../syntax'
import type { Read } from '../words'
import { keyOf, typeNamed } from './named-code'
import { type Names, no, nothing, type Thing, unsure, type Walk } from './things'
import { givesParts, ofOtherThing, readsHeader, showsWho, userType } from './words'

/** Extensions that layers add to every request. */
const extensions = once((): Map<TypeCode, Thing> => new Map())

export const keptFor = (tracer: Tracing, type: Located<'type'> | undefined): Thing | undefined =>
  type && extensions(tracer).get(type.code)

/** `headers.get(AUTHORIZATION)`, `jar.get("session")`, `extensions().get::<User>()`: none of that is there. */
export function askedOf(
  walk: Walk,
  names: Names,
  name: string,
  of: Syntax,
  types: string,
  args: readonly Syntax[],
  value: () => Thing,
): Thing {
  const { clues, code } = walk
  if (name === 'path' && clues.address !== undefined) {
    clues.isOfAddress = true
    return { text: clues.address }
  }
  if (/^(?:get_session|session)$/.test(name)) return { is: 'session' }
  if (givesParts.test(name)) return { is: 'request' }
  const isExtension = /extensions/.test(of.text)
  if (isExtension && name === 'insert') {
    const thing = value()
    // A thing without a known type has no key to be found by, so it isn't kept.
    if (thing.type) extensions(walk.tracer).set(thing.type.code, thing)
    return unsure
  }
  if (isExtension && name === 'get') {
    // The last word in the type arguments counts: `::<Arc<User>>` looks for `User`.
    const kept = keptFor(walk.tracer, typeNamed(walk, /(\w+)\W*$/.exec(types)?.[1] ?? ''))
    if (kept) return { of: kept }
    if (/session(?!.*user)/i.test(types)) return { of: { is: 'session' } }
    if (/\bOriginalUri\b/.test(types)) return { of: { is: 'request' } }
    if (!userType.test(types)) return unsure
    clues.heedsEarlier = true
    clues.asking.add(code)
    return nothing
  }
  if (!readsHeader.test(name)) return unsure
  const key = args[0] && keyOf(walk, names, args[0])
  const said = key ?? args[0]?.text ?? types
  // `X-Save-Session: false` says what is to come of a sign-in.
  if (isForOthers.test(said) || /save/i.test(said) || ofOtherThing.test(said)) return unsure
  const isCookie = /cookie|\bjar\b/i.test(`${of.text}.${name}`)
  // For a cookie a known name is enough; a header needs a name that tells of a sender.
  if (!showsWho.test(said) && !(isCookie && key)) return unsure
  clues.asking.add(code)
  const place = isCookie ? 'cookie' : 'header'
  const read: Read = { place, name: /authori[sz]ation/i.test(said) ? 'Authorization' : (key ?? '') }
  // An unknown key leaves the name empty, and the function is then in `asking` without a read.
  // `AUTHORIZATION` and `"authorization"` share one entry.
  if (read.name && !clues.reads.some((one) => one.name === read.name)) clues.reads.push(read)
  return name === 'contains_key' ? no : nothing
}
