/*
 * Keeps the options when a limiter is made and, once the limiter is called as a handler, records
 * the reply for those who ask too often.
 */
import { isText } from '../../program/contract'
import type { Knowledge } from '../../program/natives'
import { membersOf, oneOf, text, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { statusOf } from '../status'

// `app.use(rateLimit({ max: 100 }))` answers whoever asks too often.

const limiter = 'express-rate-limit.Limiter'

export const limits: Knowledge['calls'] = {
  ...each(
    'express-rate-limit express-rate-limit.default express-rate-limit.rateLimit',
    ({ args: [options] }) => ({ is: 'outside', path: limiter, data: membersOf(options) }),
  ),
  [limiter]: ({ tracer, data, args, module }) => {
    const options = data as ReadonlyMap<string, Value>
    const handler = options.get('handler')
    // A handler of the program's own makes the whole reply, so `message` and `statusCode` play no
    // part then.
    if (handler) return tracer.call(handler, args, module)
    const value = options.get('message') ?? text('Too many requests, please try again later.')
    tracer.contract.reply({
      status: statusOf(options.get('statusCode')) ?? '429',
      value,
      mediaType: isText(oneOf(value)) ? 'text/html' : 'application/json',
    })
    return undefined
  },
}
