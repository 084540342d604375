/*
 * Checks the line that the panel shows for a check: each written assertion is normalized first,
 * then worded by assertionText.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../locales/i18n'
import { normalizeAssertion } from '../model/plan/normalize-assertion'
import { assertionText } from './assertion-text'

// A name that holds the compared value stands alone: "2000" is found in "2000ms". "The order is
// created" lacks 201, so the comparison is added.
test.each([
  [{ assert: 'responseTime', max: 2000 }, 'Responds within 2000 ms'],
  // Plans from before have such names.
  [{ assert: 'responseTime', max: 2000, name: 'Responds within 2000ms' }, 'Responds within 2000ms'],
  [{ assert: 'status', value: 201, name: 'The order is created (201)' }, 'The order is created (201)'],
  [{ assert: 'status', value: 201, name: 'The order is created' }, 'The order is created: Status is 201'],
  [{ assert: 'jsonPath', path: '$.id', exists: false, name: 'No $.id' }, 'No $.id: $.id does not exist'],
  [{ assert: 'jsonPath', path: '$.id', equals: 7 }, '$.id = 7'],
])('%j is shown with all that it compares, each once', (written, text) => {
  expect(assertionText(normalizeAssertion(written, i18n.t)!, i18n.t)).toBe(text)
})
