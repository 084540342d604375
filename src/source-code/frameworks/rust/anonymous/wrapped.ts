import type { Syntax } from '../../../syntax'
import { refuses } from '../words'
import {
  errorOf,
  isError,
  leave,
  type Names,
  no,
  nothing,
  type Thing,
  unsure,
  type Walk,
  yes,
} from './things'
import { keepsNothing } from './words'

/** The methods of `Option` and `Result`. */
export function ofWrapped(
  walk: Walk,
  names: Names,
  name: string,
  thing: Thing,
  args: readonly Syntax[],
  evaluate: (node: Syntax | undefined) => Thing,
): Thing | undefined {
  const isBad = thing.is === 'none' || isError(thing)
  if (!isBad && !thing.of) return undefined
  const words = args.map(({ text }) => text).join()
  if (/^(?:ok_or|or_forward|or_error)/.test(name)) return isBad ? errorOf(walk, words) : thing
  if (/^(?:is_some|is_ok)(?:_and)?$/.test(name)) return isBad ? no : name.endsWith('_and') ? unsure : yes
  if (/^(?:is_none|is_err)$/.test(name)) return isBad ? yes : no
  if (/^(?:unwrap|expect)$/.test(name)) return isBad ? leave(walk, names, { is: 'error' }) : thing.of!
  if (/^unwrap_or_default$/.test(name)) return isBad ? unsure : thing.of!
  if (/^(?:unwrap_or|unwrap_or_else|or|or_else)$/.test(name)) {
    const [other] = args
    // `list(request).await.or_else(without_404)` makes another error of one.
    // `refresh(request).await.unwrap_or_else(error_to_response)` answers with it.
    const isNamed = /identifier$/.test(other?.type ?? '')
    if (isNamed && isError(thing) && (name === 'or_else' || /err/i.test(other!.text))) return thing
    const value = evaluate(other?.type === 'closure_expression' ? other.get('body') : other)
    return isBad ? value : name.startsWith('unwrap') ? thing.of! : thing
  }
  if (/^(?:ok|succeeded)$/.test(name)) return isError(thing) ? nothing : thing
  if (/^(?:cloned|copied|clone|as_ref|await)$/.test(name)) return thing
  // `uri.map_or_else(|| request.uri().path(), |one| one.path())` are alike.
  const usual = name === 'map_or_else' ? evaluate(args[0]?.get('body')) : undefined
  if (usual?.text !== undefined) return usual
  if (name === 'map_err') return isError(thing) && refuses.test(words) ? errorOf(walk, words) : thing
  if (name === 'transpose')
    return thing.is === 'none' ? { of: nothing } : thing.of?.is === 'none' ? nothing : thing
  if (keepsNothing.test(name)) return isBad ? thing : { of: unsure }
  return undefined
}
