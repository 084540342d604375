import type { Contract } from '../program/contract'
import { statusesWith } from '../program/given-back'
import { textOf, unknown, type Value } from '../program/values'

/** What a handler gives back is its answer, unless it has answered before and gives back nothing of its own. */
export function answerWith(contract: Contract, usual = '200'): (value: Value) => void {
  return (value) => {
    const isNothing =
      value.is === 'unknown' ||
      value.is === 'function' ||
      (value.is === 'constant' && value.value === null) ||
      (value.is === 'outside' && !value.data && value.path !== 'type')
    if (isNothing && (contract.replies.length > 0 || value.is !== 'outside' || !value.path.includes('()')))
      return
    contract.reply({ status: statusesWith(value)[0] ?? contract.status ?? usual, value })
  }
}

/** A text that is sent as JSON holds data that we don't know. */
export function asSent(mediaType: string | undefined, value: Value): Value {
  const isText = textOf(value) !== undefined || (value.is === 'shaped' && value.schema.type === 'string')
  return /json/.test(mediaType ?? '') && isText ? unknown : value
}
