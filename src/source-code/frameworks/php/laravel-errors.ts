/*
 * Models what error calls return as shapes instead of real messages: calls that fetch the errors
 * give one shared bag, and calls on that bag give texts, lists, booleans or a count.
 */
import { type Call, methodsOf, type Native } from '../../program/natives'
import { Shape } from '../../program/shape'
import { list, outside, shaped } from '../../program/values'
import { boolean, each, integer, string } from '../../types/basics'

// What was wrong with data, by the names of its fields: `$validator->errors()`, `$order->getErrors()`

const texts = { type: 'array', items: string }
/**
 * Field names stay open, so `add` and `merge` can return this same bag unchanged.
 */
const bag = outside('MessageBag', { data: new Shape({ type: 'object', additionalProperties: texts }) })

/**
 * The names in the first group are common, so a call with arguments, such as `errors($x)`, gives
 * undefined instead of the bag.
 */
export const errorCalls: Record<string, Native> = {
  ...methodsOf(
    ['any'],
    each('errors getErrors getMessageBag', (({ args }) => (args.length === 0 ? bag : undefined)) as Native),
  ),
  // `Validator::make($request->all(), $rules)->messages()`
  'shaped.messages': () => bag,
  ...methodsOf(['MessageBag'], {
    ...each('toArray messages getMessages jsonSerialize add merge', () => bag),
    ...each('all get', () => list([shaped(string)], true)),
    ...each('first toJson', () => shaped(string)),
    ...each('any has isEmpty isNotEmpty', () => shaped(boolean)),
    ...each('count', (_: Call) => shaped(integer)),
  }),
}
