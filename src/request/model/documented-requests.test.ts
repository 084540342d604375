/*
 * Checks that named examples of a body and of a parameter are joined by their key, with one
 * document whose request body stands behind a reference.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { documentedRequests } from './documented-requests'
import { parameterKey } from './saved-debug-request'

test('each example that a document names is a request, with the values that share its name', () => {
  const document: OpenApiDocument = {
    paths: {
      '/orders': {
        parameters: [{ name: 'dry', in: 'query', examples: { gift: { value: true } } }],
        post: {
          requestBody: { $ref: '#/components/requestBodies/Order' },
        },
      },
    },
    components: {
      requestBodies: {
        Order: {
          content: {
            'application/json': {
              examples: {
                gift: { summary: 'A gift', value: { item: 'Lamp' } },
                plain: { value: { item: 'Mug' } },
              },
            },
          },
        },
      },
    },
  }
  const found = documentedRequests(document, { path: '/orders', method: 'post' })
  // Both the body and `dry` have a `gift`, so that request gets a body and a value, and its
  // summary as name. Only the body has `plain`: it keeps its key as name and has no values.
  expect(found.map(({ name, request }) => [name, JSON.parse(request.body!), request.values])).toEqual([
    ['A gift', { item: 'Lamp' }, { [parameterKey('query', 'dry')]: { value: true, enabled: true } }],
    ['plain', { item: 'Mug' }, undefined],
  ])
  // The path has no such method, which gives an empty list and no error.
  expect(documentedRequests(document, { path: '/orders', method: 'get' })).toEqual([])
})
