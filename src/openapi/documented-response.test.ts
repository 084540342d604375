/*
 * Checks which documented answer is chosen, for a given status and for the operation as a whole.
 * Both tables build operations whose answers differ only in a header.
 */
import { expect, test } from 'vitest'
import { documentedResponse, responseWith } from './documented-response'

/**
 * The header is named after its code, so the result shows which entry was read.
 */
const said = (name: string) => ({ headers: { [name]: {} } })
const operation = (...codes: string[]) => ({
  responses: Object.fromEntries(codes.map((code) => [code, said(code)])),
})

test.each([
  [404, ['default', '4XX', '404'], '404'],
  [409, ['default', '4xx', '404'], '4xx'],
  [500, ['4XX', 'default'], 'default'],
  [500, ['4XX', '200'], undefined],
])('an answer with status %i is, of %j, what %s says', (status, codes, code) => {
  const found = responseWith(operation(...codes), {}, status)
  expect(found && [found.status, ...Object.keys(found.headers)]).toEqual(code && [status, code])
})

// Codes made of digits are listed in ascending order, before the others, however they were
// written: the first row is searched as 201, 202, 404, "default".
test.each([
  [['404', 'default', '201', '202'], false, 201],
  [['101', '200'], false, 200],
  [['default', '404'], false, 404],
  [['5XX', 'default', '2XX'], false, undefined],
  [['5XX', 'default', '2XX'], true, 200],
  [['5XX'], true, 500],
])('of %j one stands for all, others too: %s', (codes, others, status) => {
  expect(documentedResponse(operation(...codes), {}, others)?.status).toBe(status)
})
