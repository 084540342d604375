import type { Expression, FunctionCode } from '../../../code'
import type { Tracing } from '../../../program/natives'
import { once } from '../../../program/once'
import { type Located, oneOf, plainTextOf, type Value } from '../../../program/values'
import { parse, type Syntax } from '../../../syntax'
import { textOfCode } from '../words'
import type { Names, Walk } from './things'

// What a name means in the function that is followed.

export const typeNamed = ({ tracer, code, self }: Walk, name: string): Located<'type'> | undefined => {
  if (name === 'Self') return self
  const found = tracer.meanings.find(code.scope.module, name.replace(/<.*$/s, ''))
  return found?.is === 'type' ? found : undefined
}

/** The text that a name stands for: `API_KEY_HEADER`, `"x-token"`. */
export function keyOf(walk: Walk, names: Names, node: Syntax): string | undefined {
  const text = node.text.replace(/^&/, '')
  if (/^b?"/.test(text)) return text.replace(/^b?"|"$/g, '')
  if (names.has(text)) return names.get(text)!.text
  return /^(?:\w+::)*[A-Z][A-Z0-9_]+$/.test(text) ? plainTextOf(valueAt(walk, text.split('::'))) : undefined
}

/** `auth::KEY`, `crate::auth::check` */
export function valueAt({ tracer, code }: Walk, [first = '', ...rest]: readonly string[]): Value | undefined {
  const { module } = code.scope
  if (rest.length === 0) return tracer.names.find(module, first, 'value')
  const start: Expression = { is: 'name', name: first, isOwner: true }
  return tracer.evaluate(
    rest.reduce<Expression>((of, name) => ({ is: 'member', of, name }), start),
    module.scope,
  )
}

/** How a type of the project reads itself from a request; the last one is for those who document the program. */
const reading = ['from_request_parts', 'from_request', 'from_request_input']

export function readerOf(tracer: Tracing, type: Located<'type'>): Located<'function'> | undefined {
  for (const name of reading) {
    const method = tracer.member(type, name, type.module)
    if (method.is === 'function' && method.code.name === name) return method
  }
  return undefined
}

/** `auth::check`, `Session::from_request`, `Self::find` */
export function functionAt(
  walk: Walk,
  to: Syntax | undefined,
  path: string,
): Located<'function'> | undefined {
  const parts = path.replace(/::<[^>]*>/g, '').split('::')
  const name = parts.at(-1)!
  if (parts.length === 1 && to?.type !== 'identifier') return undefined
  // `bearer_token::Extract::from_request_parts`
  const owner =
    parts.length > 1 && (typeNamed(walk, parts.at(-2)!) ?? typeNamed(walk, parts.slice(0, -1).join('::')))
  const found = oneOf(owner ? walk.tracer.member(owner, name, owner.module) : valueAt(walk, parts))
  return found.is === 'function' && (!owner || found.code.name === name) ? found : undefined
}

/** Each function is read once, as its own file or a macro has it. */
const bodies = once((): Map<FunctionCode, Syntax | undefined> => new Map())

export function bodyOf(tracer: Tracing, code: Located<'function'>): Syntax | undefined {
  const known = bodies(tracer)
  if (!known.has(code.code)) {
    // What a macro writes has names of its own: `$role`.
    const text = textOfCode(tracer, code).replace(/\$(?=\w)/g, '_')
    const start = text.search(new RegExp(`\\bfn ${code.code.name}\\b`))
    known.set(code.code, parse('rust', text.slice(Math.max(0, start))).first('function_item'))
  }
  return known.get(code.code)?.get('body')
}
