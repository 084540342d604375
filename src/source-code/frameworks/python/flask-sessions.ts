/*
 * Finds the sign-ins that show whose session a request belongs to, and the decorators that a
 * program assigns to an API as a whole. Both searches pick Python files by their text before they
 * ask for a module.
 */
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located, Value } from '../../program/values'
import { instanceOf } from '../../program/values'
import { objectOf } from '../../sign-in/anonymous/things'
import { signInWithCookie } from '../../sign-in/sign-ins'
import { methodNamed } from '../marks'
import { lookedForBy } from './anonymous/guards'
import { ofVisitor } from './foreign-decorators'

// What shows whose session a request belongs to.

export const session = signInWithCookie('session')

/** `request.cookies.get(app.session_cookie_name)` */
const namedSettings = objectOf({}, (name) => ({ is: 'unknown', says: name }))

/** `class Sessions(SessionInterface)`: what a program of its own finds them by, perhaps another thing at each address. */
export function sessionsOf(tracer: Tracing): readonly SignIn[] {
  const opens = openers(tracer)
  // Without a class of its own the program uses the plain session cookie. With one, the result is
  // what its `open_session` looks for, which may be nothing at all, and a mere visitor stands for
  // the session cookie.
  if (!opens) return [session]
  const { by, or = [] } = lookedForBy(tracer, opens, new Map([['app', namedSettings]]))
  return by ? [by, ...or].map((one) => (one === ofVisitor ? session : one)) : []
}

const openers = once((tracer: Tracing): Located<'function'> | undefined => {
  const { program } = tracer
  for (const path of program.paths) {
    if (
      !path.endsWith('.py') ||
      !program.excerpt(path, 1, Number.POSITIVE_INFINITY).includes('def open_session(')
    )
      continue
    for (const type of program.module(path)?.types.values() ?? []) {
      const method = methodNamed(tracer, type, 'open_session')
      // The first match in the order of the program's paths is taken. It gets an instance as
      // `self`, so that the body can be followed as a method.
      if (method) return { ...method, self: instanceOf(type) }
    }
  }
  return undefined
})

/** `api.decorators = [process_tokens]`: what is put around all resources once there is an API for them. */
export const addedAround = once(({ program, names }: Tracing): readonly Value[] =>
  program.paths.flatMap((path) => {
    if (!path.endsWith('.py')) return []
    const [, said] = assigned.exec(program.excerpt(path, 1, Number.POSITIVE_INFINITY)) ?? []
    const module = said && program.module(path)
    if (!module) return []
    // A name counts where it stands alone on its line, with or without a comma; the names are then
    // looked up in that module.
    return [...said.matchAll(/^[ \t]*(\w+)\s*,?$/gm)].flatMap(
      ([, name]) => names.find(module, name!, 'value') ?? [],
    )
  }),
)
/**
 * The assignment has to start its line, and the list may run over several lines up to the first
 * closing bracket. Without the `g` flag, one assignment per file is seen.
 */
const assigned = /^\w+\.decorators\s*=\s*\[([^\]]*)\]/m
