/*
 * Generates the same GET request for four clients and checks which line callLine picks.
 */
import { expect, test } from 'vitest'
import { generate } from '../../snippets/generate'
import { callLine } from './call-line'

// For fetch the picked line is "try {", above the address, because no blank or comment line
// separates them. The HTTP line keeps its \r, since the split is at \n alone.
test.each([
  ['shell', 'curl', 'curl --fail-with-body --show-error --silent \\'],
  ['python', 'requests', 'response = requests.request('],
  ['javascript', 'fetch', '  try {'],
  ['http', 'http1', 'GET https://a.test/pets HTTP/1.1\r'],
])('of %s with %s one sees the call at first', (language, client, line) => {
  const request = {
    method: 'GET',
    baseUrl: 'https://a.test',
    path: '/pets',
    parameters: [],
    headers: [],
    security: [],
  }
  const program = generate({ language, client, request })
  expect(program.split('\n')[callLine(program)]).toBe(line)
})
