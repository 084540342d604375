import type { Contract } from '../program/contract'
import { oneOf, type Value } from '../program/values'
import type { Reading } from './routes'
import { statusOfError } from './status'

/** Errors with a status are answers, too. */
export function replyToErrors({ tracer, contract }: Pick<Reading, 'tracer' | 'contract'>): void {
  for (const error of tracer.thrown) {
    const status = statusOfError(error)
    if (status && !contract.replies.some((reply) => reply.status === status))
      contract.replies.push({ status })
  }
  tracer.thrown = []
}

/** Where an error is a result like any other, one with a status is an answer. */
export const answerToError =
  ({ contract }: Pick<Reading, 'contract'>) =>
  (value: Value): void => {
    const status = oneOf(value).is === 'object' ? statusOfError(value) : undefined
    if (status) contract.replies.push({ status })
  }

/** What a schema promises is all there is to say of its statuses: the code only adds others. */
export function keepPromises({ replies, gaps }: Contract, follow: () => void): void {
  const promised = new Set(replies.map(({ status }) => status))
  const before = replies.length
  const isKnown = !gaps.has('response-schema-unknown') && replies.some(({ status }) => /^2/.test(status))
  follow()
  if (isKnown) gaps.delete('response-schema-unknown')
  const rest = replies.splice(before)
  replies.push(...rest.filter(({ status }) => !promised.has(status)))
}
