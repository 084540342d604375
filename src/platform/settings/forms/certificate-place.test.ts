import { expect, test } from 'vitest'
import { certificatePlace } from './certificate-place'

test.each([
  [' API.example.com ', '', 'api.example.com', ''],
  ['api.example.com', '8443', 'api.example.com', '8443'],
  ['api.example.com', '８４４３', 'api.example.com', '8443'],
  ['https://api.example.com:8443/v1?x', '', 'api.example.com', '8443'],
  ['api.example.com:8443', '', 'api.example.com', '8443'],
  ['bücher.example', '', 'xn--bcher-kva.example', ''],
  ['*', '', '*', ''],
])('%j with the port %j is %s, %j', (typed, typedPort, host, port) => {
  expect(certificatePlace(typed, typedPort)).toEqual({ host, port })
})
