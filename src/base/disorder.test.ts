/*
 * Holds `disorder` to one threshold, 0.43, that has to part names from random strings; filtering
 * makes a failure list the words on the wrong side.
 */
import { expect, test } from 'vitest'
import { disorder } from './disorder'

test('what a machine has rolled is told from words and names, with numbers or without', () => {
  const words = `CryptoPunk7804 summer2024term1 getUserByIdV2 readUInt16LE H264_1080p30 AWS4-HMAC-SHA256 Rindfleisch7
    x86_64-unknown-linux-gnu abcdefghijklmnopqrstuvwxyz0123456789 DE89370400440532013000 invoice_2024_03_v2 xxxxxxxxxxxx`
  // `c0ffee5eed77` counts as base 16, with 8 letters among 12 signs and 7 different ones, so it
  // scores 1 without its pairs being looked at.
  const rolled = `q7Rt9vBx2LmZ h7Gf53kLmn0Q XkQzTvBrNwPl u4h6-tf9x k8f2m-9xq4t c0ffee5eed77 9e107d9d372bb6826bd81d3542a419d6
    x4kq9zt2mw7p JBSWY3DPEHPK3PXP LLBF3JGZDX3P5PMEXLND6TS6FCWO6`
  expect(words.split(/\s+/).filter((word) => disorder(word) > 0.43)).toEqual([])
  expect(rolled.split(/\s+/).filter((word) => disorder(word) <= 0.43)).toEqual([])
})
