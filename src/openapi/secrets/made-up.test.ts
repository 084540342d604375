import { expect, test } from 'vitest'
import { keysIn } from './made-up'

test('whoever speaks of records, files and names is understood; a key is none of them', () => {
  const said = `Why does getUserByIdV2 fail, or getSysMcpByID(id), on iPhone15Pro with SHA256withRSA? Delete cus_N7fK2abcDEF12x and id V1StGXR8_Z5jdHi6B-myT,
    user 507f1f77bcf86cd799439011, order 01ARZ3NDEKTSV4RRFFQ69G5FAV, ticket ABC-1234, IBAN DE89370400440532013000, and add the
    example "V1StGXR8_Z5jdHi6B-myT" to invoice_2024_03_v2.pdf, md5 9e107d9d372bb6826bd81d3542a419d6.`
  expect(keysIn(said)).toEqual([])
  expect(keysIn('q7Rt9vBx2LmZ4k, I said tok_9fQ2xL7mZk3R or Herbst2031!')).toEqual([
    ...['q7Rt9vBx2LmZ4k', 'tok_9fQ2xL7mZk3R', 'Herbst2031!'],
  ])
})
