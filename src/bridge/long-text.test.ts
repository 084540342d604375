/*
 * Checks that packing a long text as a blob yields the same JSON value as packing it plainly.
 */
import { expect, test } from 'vitest'
import { asLongText, packed } from './long-text'

test('a blob of JSON travels as the text that it holds', async () => {
  const text = 'a: "ß"\n'.repeat(100_000)
  // The name contains the very ending that packed cuts off, which must go only at the end.
  const payloadWith = (text: unknown) => ({ id: 1, channel: 'a', payload: { name: '"more":0}}', text } })
  const whole = payloadWith(text)
  expect(packed(whole)).toBe(JSON.stringify(whole))
  const blob = packed(payloadWith(await asLongText(text))) as Blob
  expect(JSON.parse(await blob.text())).toEqual(whole)
})
