/*
 * Records what sending a problem object answers, as replies of type `application/problem+json`
 * whose members are three defaults followed by those of the last argument.
 */
import type { Knowledge, Native } from '../../program/natives'
import { membersOf, object, oneOf, text, unknown } from '../../program/values'
import { each } from '../../types/basics'
import { phraseOf, statusesOf } from '../status'

/** `new Problem(404, { detail: 'No such car' }).send(response)` */
const send: Native = ({ tracer, self }) => {
  const problem = oneOf(self)
  const [status = unknown, ...rest] = (problem.is === 'outside' && problem.args) || []
  const more = membersOf(rest.at(-1))
  const known = statusesOf(status)
  // Where no status can be read, one round with `default` still leaves a reply; the `status`
  // member keeps the given value.
  for (const one of known.length > 0 ? known : ['default']) {
    const value = object([
      ['type', text('about:blank')],
      ['title', text(phraseOf(one))],
      ['status', status],
      ...more,
    ])
    tracer.contract.reply({ status: one, value, mediaType: 'application/problem+json' })
  }
  return unknown
}

export const problems: Knowledge['calls'] = each('api-problem().send api-problem.default().send', send)
