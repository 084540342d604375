import { expect, test } from 'vitest'
import { addOperationToDocument } from '../../request/model/add-operation'
import { requestToOperation } from '../../request/model/request-to-operation'
import { createScratchRequest } from '../../request/model/scratch-request'
import type { OpenApiDocument } from '../document'
import { parseSpecCached } from '../parse-spec'
import { updateSpecText } from '../update-spec'
import { deletePart } from './delete-part'
import { tidyOperation } from './tidy-operation'

function add(text: string, path: string, folder?: string, serverUrl = 'http://localhost:8080') {
  const choice = { path, method: 'get', serverUrl, folder }
  const operation = requestToOperation(createScratchRequest('d', 'http'), choice)
  const document = parseSpecCached(text) as OpenApiDocument
  return updateSpecText(
    text,
    tidyOperation(addOperationToDocument(document, { ...choice, operation }), choice),
  )
}

test('quick requests join a document as a person would have written them, and leave no trace', () => {
  const empty = 'openapi: 3.2.0\ninfo:\n  title: Shop\n  version: 1.0.0\npaths: {}\n'
  const first = add(empty, '/pets', 'Pets')
  expect(first).toBe(`openapi: 3.2.0
info:
  title: Shop
  version: 1.0.0
servers:
  - url: http://localhost:8080
paths:
  /pets:
    get:
      tags:
        - Pets
      summary: New request
      responses:
        '200':
          description: Successful response
tags:
  - name: Pets
`)
  const second = add(first, '/orders/{orderId}', undefined, 'https://shop.example')
  expect(second).toContain(`  /orders/{orderId}:
    get:
      summary: New request
      parameters:
        - name: orderId
          in: path
          required: true
          schema:
            type: string
      responses:
        '200':
          description: Successful response
      servers:
        - url: https://shop.example
tags:
`)
  const pointer = '/paths/%2Forders%2F%7BorderId%7D/get'
  expect(updateSpecText(second, deletePart(parseSpecCached(second) as OpenApiDocument, pointer))).toBe(first)
})
