/*
 * Checks that the response body is exactly a given text, after names in braces are filled in.
 * Blanks and the order of JSON members count.
 */
import { cutOff } from '../../../base/clipped'
import { fillBraces } from '../../../base/names-in-braces'
import { longestEvidence, textOf } from '../run/answer'
import { writtenValue } from '../written-value'
import type { CheckKind } from './check-kind'

export const bodyEquals: CheckKind<{ body: string }> = {
  // Only a missing or null body is refused; an empty text still makes a check.
  read: ({ body }) => (body === undefined || body === null ? undefined : { body: writtenValue(body) }),
  compare({ body }, { response }, valueFor) {
    const expected = fillBraces(body, valueFor)
    const text = textOf(response)
    // The full texts are compared; the cut is for the evidence alone.
    return { expected, actual: cutOff(text, longestEvidence), passed: text === expected }
  },
  nameOf: (_, t) => t('scenario.assertBodyEquals'),
  example: '{"assert":"bodyEquals","body":"the whole body"}',
  members: { body: { type: 'string', description: 'the whole text.' } },
}
