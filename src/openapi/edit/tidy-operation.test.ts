/*
 * Checks that an operation made from a quick request ends up in a document as if written by hand.
 * The text goes through the whole chain: parse, add the operation, tidy it, and write the
 * difference back, so that order and layout are checked as well. Other cases call the tidying
 * directly on objects, to pin down when body types are named, where a path variable gets its
 * description, and when a server moves up to the document.
 */
import { expect, test } from 'vitest'
import { addOperationToDocument } from '../../request/model/add-operation'
import { requestToOperation } from '../../request/model/request-to-operation'
import { createScratchRequest } from '../../request/model/scratch-request'
import type { OpenApiDocument, Operation } from '../document'
import { PROTOCOLS, type Protocol } from '../operation-protocol'
import { parseSpecCached } from '../parse-spec'
import { updateSpecText } from '../update-spec'
import { validateOpenApiDocument } from '../validate/validate-document'
import { deletePart } from './delete-part'
import { tidyOperation } from './tidy-operation'

function add(
  text: string,
  path: string,
  folder?: string,
  serverUrl = 'http://localhost:8080',
  protocol: Protocol = 'http',
) {
  // The same object serves as the choice for adding and as the location for tidying, so both steps
  // mean the same path and method.
  const choice = { path, method: 'get', serverUrl, folder }
  const operation = requestToOperation(createScratchRequest('d', protocol), choice)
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
  // The document has the localhost server by now, so this other one has to stay with its
  // operation.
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
  // Slashes and braces of the path are percent-encoded, which keeps "/orders/{orderId}" a single
  // step of the pointer.
  const pointer = '/paths/%2Forders%2F%7BorderId%7D/get'
  // Deleting the second operation must give back the first text to the letter, so its path may not
  // stay behind as an empty entry.
  expect(updateSpecText(second, deletePart(parseSpecCached(second) as OpenApiDocument, pointer))).toBe(first)
})

test.each(["swagger: '2.0'", 'openapi: 3.0.3', 'openapi: 3.1.0', 'openapi: 3.2.0'])(
  'requests of any protocol leave a document with "%s" valid',
  async (version) => {
    const empty = `${version}\ninfo:\n  title: Shop\n  version: 1.0.0\npaths: {}\n`
    // Adds one operation for each protocol to the same text, with the same server each time. The
    // first addition gives the document its server and the later ones find it there.
    const text = PROTOCOLS.reduce(
      (text, protocol) => add(text, `/${protocol}/{id}`, protocol, 'https://shop.example/v1', protocol),
      empty,
    )
    expect((await validateOpenApiDocument(text)).errors).toEqual([])
    // Version 2.0 has no list of servers: the address is split into host, base path and scheme.
    // Both forms must stand right above the paths.
    expect(text).toContain(
      version.startsWith('swagger')
        ? '\nhost: shop.example\nbasePath: /v1\nschemes:\n  - https\npaths:'
        : '\nservers:\n  - url: https://shop.example/v1\npaths:',
    )
  },
)

test('an operation of version 2.0 names types of bodies only where its document has others', () => {
  const place = { path: '/a', method: 'get' }
  const typesOf = (type: string): Operation => {
    const get = { responses: { 200: { description: 'ok', content: { [type]: { schema: {} } } } } }
    const document = { swagger: '2.0', produces: ['application/json'], paths: { '/a': { get } } }
    return tidyOperation(document as unknown as OpenApiDocument, place).paths!['/a']!.get as Operation
  }
  // The document as a whole produces this type already, so naming it again would say nothing new.
  expect(typesOf('application/json')).not.toHaveProperty('produces')
  expect(typesOf('text/csv')).toHaveProperty('produces', ['text/csv'])
})

test('a place in a path is what its neighbours call so, and nobody else; a server is shared by all or by none', () => {
  const id = (type: string) => ({ name: 'id', in: 'path', required: true, schema: { type } })
  const servers = [{ url: 'https://a.test' }]
  // Three paths start with the same kind of variable but describe it differently: an integer for
  // pets, a number for orders and nothing for people. The query parameter of the same name is
  // there to be passed over.
  const document = {
    openapi: '3.1.0',
    info: {},
    paths: {
      '/pets/{id}': { parameters: [id('integer')] },
      '/orders/{id}': { get: { parameters: [{ ...id('string'), in: 'query' }, id('number')] } },
      '/orders/{id}/lines': { get: { servers, tags: [], responses: {} } },
      '/people/{id}/pets': { get: { servers, responses: {} } },
    },
  } as unknown as OpenApiDocument
  const tidied = (path: string) => {
    const after = tidyOperation(document, { path, method: 'get' })
    // Several operations exist and the document names no server, so lifting one up would change
    // where the others go.
    expect(after).not.toHaveProperty('servers')
    return after.paths![path]!.get
  }
  // The number comes from "/orders/{id}", the neighbour with the same beginning, and the empty
  // list of tags is gone.
  expect(tidied('/orders/{id}/lines')).toEqual({ parameters: [id('number')], servers, responses: {} })
  // No other path begins with "/people/{id}", so the variable falls back to a string.
  expect(tidied('/people/{id}/pets')).toEqual({ parameters: [id('string')], servers, responses: {} })
  const paths = { '/a': { get: {} }, '/b': { get: { servers } } }
  expect(tidyOperation({ openapi: '3.1.0', paths }, { path: '/b', method: 'get' }).servers).toBeUndefined()
})
