/*
 * Pins that the extension goes first, so a blank '.yml' gives '?', not 'Y'.
 */
import { expect, test } from 'vitest'
import { documentMonogram } from './document-monogram'

test.each([
  ['orders-api.yaml', 'O'],
  ['123.json', '1'],
  ['«Ärzte» api.yml', 'R'],
  ['订单.YAML', '订'],
  ['   .yml', '?'],
])('%j is marked %s', (name, monogram) => {
  expect(documentMonogram(name)).toBe(monogram)
})
