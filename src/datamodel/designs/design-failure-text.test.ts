/*
 * Checks whether a failed reply is told in the model's own words, as a design cut short, or by the
 * error's message.
 */
import { expect, test } from 'vitest'
import { RepairFailedError } from '../../ai/model/chat-client'
import { designFailureText } from './design-failure-text'

// Strings need only occur in the message; the regular expression pins its beginning.
test.each([
  ["I can't help with that.", "The AI model designed no tables. It answered: I can't help with that."],
  ['{"message":"No.","cards":[]}', 'The AI model designed no tables. It answered: No.'],
  ['{"version":1,"tables":[{', /^The design could not be completed/],
  ['{"version":1,"tables":[{}]}', 'a fault'],
  ['', 'a fault'],
])('of a reply %j the user hears %s', (raw, text) => {
  expect(designFailureText(new RepairFailedError('a fault', raw))).toMatch(text)
})
