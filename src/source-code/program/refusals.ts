import { type JsonObject, recordOf } from '../../base/record'
import type { Reply } from './contract'
import { membersOf, oneOf, textOf, type Value } from './values'

// How handlers say that they refuse a request.

/** Errors alone were answered, or given back. */
export const isRefusal = (statuses: readonly string[], returned: Value | undefined): boolean => {
  if (statuses.length > 0) return statuses.every((status) => status.startsWith('4'))
  const last = errorIn(returned)
  if (last?.is === 'outside') return /error/i.test(last.path)
  return hasStatus(returned) || (last?.is === 'shaped' && last.schema.type === 'string')
}

/** `return nil, errors.New("which?")` */
const errorIn = (returned: Value | undefined): Value | undefined =>
  returned?.is === 'list' ? returned.items.at(-1) : returned

/** `return fiber.NewError(400, "who?")` */
export function hasStatus(returned: Value | undefined): boolean {
  const last = errorIn(returned)
  return last?.is === 'object' && !last.type && last.members.has('status')
}

/** Refusals with status 200: `c.JSON(200, gin.H{"success": false, "message": "Which?"})` */
export const isTurnedDown = (replies: readonly Reply[]): boolean =>
  replies.length > 0 && replies.every(({ status, value }) => status.startsWith('4') || saysFailure(value))

const saysFailure = (body: Value | undefined): boolean =>
  [...membersOf(body)].some(([name, value]) => {
    if (/^(?:success|ok|succeeded)$/i.test(name)) return value.is === 'constant' && value.value === false
    if (/^(?:status|result)$/i.test(name) && /^(?:error|fail(?:ed|ure)?)$/i.test(textOf(value) ?? ''))
      return true
    const code = /^(?:code|err_?(?:code|no)|status)$/i.test(name) && value.is === 'constant' ? value.value : 0
    return typeof code === 'number' && code !== 0 && Math.floor(code / 100) !== 2
  })

/** `return {'error': 'Which?'}, 400`, `return Response(status=400)` */
export function saysRefusal(returned: Value): boolean {
  const one = oneOf(returned)
  const [, second] = one.is === 'list' ? one.items : []
  const status =
    second?.is === 'constant' ? second.value : one.is === 'outside' && recordOf(one.data as JsonObject).status
  return /^4\d\d$/.test(`${status}`)
}
