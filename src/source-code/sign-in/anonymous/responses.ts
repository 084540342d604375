import { statusOf } from '../../frameworks/status'
import { refusal } from '../refusing'
import { End } from './ends'
import { type Of, objectOf, plain, type Thing, unknown, vain } from './things'
import type { Way } from './way'

// Responses that count when a function returns them.

/** @param leads where it sends a browser */
export const responseWith = (
  status: Thing = plain(200),
  said: Thing = unknown,
  leads?: Thing,
): Of<'object'> => objectOf({ status, said, ...(leads && { leads }) })

/** The texts of a response: one with status 200 may still say that access is denied. */
export function wordsIn(one: Thing | undefined, depth = 0): string {
  if (one?.is === 'plain') return String(one.value)
  if (one?.is === 'unknown') return one.says ?? ''
  if (one?.is === 'object' && depth < 3)
    return [...one.members].map(([name, value]) => `${name}: ${wordsIn(value, depth + 1)}`).join('\n')
  return ''
}

/** `401`, `HttpStatus.UNAUTHORIZED` */
export function statusIn(one: Thing | undefined): string | undefined {
  if (one?.is === 'started') return statusOf(one.value)
  const said = one?.is === 'plain' ? String(one.value) : ''
  return /^[1-5]\d\d$/.test(said) ? said : undefined
}

export const isSignIn = /log[-_]?in|sign[-_]?in|\bsso\b|authenticate/i

/** How a request ends with what a function returns: a response, a text, or a body with its status. */
export function endWith(way: Way, given: Thing): End {
  const part = (name: string) => (given.is === 'object' ? given.members.get(name) : undefined)
  const [said, code] = given.is === 'list' ? given.items : [part('said') ?? given, part('status')]
  const status = statusIn(code)
  // Of middleware, that is a refusal; after a logout, it isn't.
  if (isSignIn.test(wordsIn(part('leads'))) && (way.isForWho || !way.isLast))
    return new End('refused', '401', given)
  // `return JsonResponse(find(token))`
  way.isUnsure ||= said === vain
  const isTold = way.isForWho && refusal.test(wordsIn(said))
  return new End(isTold || (status !== undefined && status >= '400') ? 'refused' : 'answered', status, given)
}
