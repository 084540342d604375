/*
 * Checks which server chosenBackend picks when the call, the user's setting and the operation's
 * own servers disagree. What the call says wins. The user's address comes next, but it gives way
 * where the document offers it and the operation has servers of its own.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { chosenBackend } from './call-backend'
import { findOperation } from './operations'
import type { ToolContext } from './tool'

const document = {
  servers: [{ url: 'https://api.test' }, { url: 'https://staging.test/v1' }, { url: '/relative' }],
  paths: {
    '/orders': { get: {} },
    '/files': { get: { servers: [{ url: 'https://files.test' }] } },
  },
} as unknown as OpenApiDocument

// Each row holds the title, the user's baseUrl, what the call wants, the operation's ref and the
// expected server, where undefined leaves the choice to the operation.
test.each([
  [
    'what its user has chosen of them',
    'https://staging.test/v1',
    '',
    'GET /orders',
    'https://staging.test/v1',
  ],
  ['the operation’s own server', 'https://staging.test/v1', '', 'GET /files', undefined],
  ['a server that no document names', 'localhost:8080', '', 'GET /files', 'http://localhost:8080'],
  [
    'what the call itself says',
    'https://staging.test/v1',
    'localhost:9090',
    'GET /files',
    'http://localhost:9090',
  ],
  ['its own server, where nobody has chosen one', '', '', 'GET /orders', undefined],
  ['its own server, where only a path was chosen', '/relative', '', 'GET /orders', undefined],
])('a request of an agent goes to %s', (_, baseUrl, wanted, ref, server) => {
  const context = { baseUrl } as ToolContext
  expect(chosenBackend(document, context, wanted, findOperation(document, ref))).toBe(server)
})
