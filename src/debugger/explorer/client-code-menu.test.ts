/*
 * Checks, with curl as the target, that programFor keeps long numbers exact and turns a 2.0
 * document into a complete call.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpecCached } from '../../openapi/parse-spec'
import { wholeOf } from '../../openapi/reading/whole-document'
import { programFor } from './client-code-menu'

const curl = { language: 'shell', client: 'curl' }

test('a copied program has all digits of its document', () => {
  // Both numbers lie above 2^53, where a JavaScript number holds even integers only:
  // 9007199254740993 would become 9007199254740992, and 9007199254740995 would become
  // 9007199254740996.
  const document = parseSpecCached(`openapi: 3.1.0
servers: [{ url: 'https://a.example' }]
paths:
  /pets/{id}:
    put:
      parameters: [{ name: id, in: path, required: true, example: 9007199254740993 }]
      requestBody: { content: { application/json: { example: { chip: 9007199254740995 } } } }
`) as OpenApiDocument
  const program = programFor(document, { path: '/pets/{id}', method: 'put' }, curl)
  expect(program).toContain('/pets/9007199254740993')
  expect(program).toContain('9007199254740995')
})

test('of a 2.0 document it calls the true server, with the body', () => {
  const document = parseSpecCached(`swagger: '2.0'
host: a.example
basePath: /v1
schemes: [https]
consumes: [application/json]
paths:
  /pets:
    post: { parameters: [{ name: pet, in: body, schema: { $ref: '#/definitions/Pet' } }] }
definitions:
  Pet: { type: object, properties: { name: { type: string, example: Tom } } }
`) as OpenApiDocument
  // The expected address is put together from schemes, host and basePath, which 2.0 keeps apart.
  const program = programFor(wholeOf(document), { path: '/pets', method: 'post' }, curl)
  expect(program).toContain('https://a.example/v1/pets')
  // "Tom" stands only in the definition of Pet, so it proves that the $ref of the body was
  // followed.
  expect(program).toContain('Tom')
})
