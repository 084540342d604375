// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test } from 'vitest'
import { readSpec } from '../../openapi/parse-spec'
import { callTool, openDocument } from './test/call-tool'

/**
 * The paths argument lands under "paths", after /pets/{petId}, so the empty text leaves two
 * operations: GET and, under additionalOperations, COPY. Three details serve single tests: the
 * second server has no url and must be missing from the overview, the maximum is too large for a
 * JavaScript number, and the example holds a password.
 */
const text = (paths: string) => `openapi: 3.1.0
info: { title: Shop, version: "2" }
servers: [{ url: https://shop.example }, {}]
paths:
  /pets/{petId}:
    parameters: [{ name: petId, in: path, required: true, schema: { type: string } }]
    get: { operationId: showPet, tags: [pets], responses: { 200: { $ref: '#/components/responses/Pet' } } }
    additionalOperations: { COPY: { responses: {} } }
${paths}
components:
  responses: { Pet: { description: One } }
  schemas: { Pet: { type: object, maximum: 12345678901234567890, example: { password: q7Rt9vBx2LmZ } } }
`
beforeEach(() => openDocument(text('')))

test('the whole API in short, and every operation as far as there is room', async () => {
  expect((await callTool('spec.overview')).output).toEqual({
    title: 'Shop',
    version: '2',
    openapi: '3.1.0',
    endpointCount: 2,
    schemaCount: 1,
    protocols: ['http'],
    hasSecurity: false,
    securitySchemes: [],
    tags: ['pets'],
    servers: ['https://shop.example'],
  })
  // These 123 and the two of the template make 125, above the 120 that a card takes but still
  // short enough to be listed line by line. A list by path would have 124 entries, as GET and COPY
  // share one.
  const many = Array.from({ length: 123 }, (_, index) => `  /a${index}: { get: {} }`).join('\n')
  openDocument(text(many))
  const list = async (search?: string) => (await callTool('spec.listOperations', { search })).output
  expect((await list()).operations).toHaveLength(125)
  // The order counts here: GET has "show" in its operationId, while COPY shares just the path.
  expect(await list('show a pet')).toMatchObject({
    found: 2,
    operations: [expect.stringMatching(/^GET \/pets/), expect.stringMatching(/^COPY/)],
  })
  // The tags in the hint give the model words that the document does use.
  expect(await list('Haustier')).toMatchObject({ found: 0, hint: expect.stringContaining('pets') })
  const { output, cards } = await callTool('spec.presentOperations')
  expect(output).toMatchObject({ presented: true, refs: expect.arrayContaining(['COPY /pets/{petId}']) })
  expect(cards).toMatchObject([{ type: 'operation-list', title: 'API operations', count: 125 }])
  openDocument('{')
  expect((await callTool('spec.overview')).error).toBe(
    'The current document is not a parseable OpenAPI spec.',
  )
})

test('a large document is searched in its own words, and listed whole without them', async () => {
  const github = readFileSync('node_modules/@octokit/openapi/generated/api.github.com.json', 'utf8')
  // No worker reads it here.
  readSpec(github)
  openDocument(github)
  const { output } = await callTool('spec.listOperations', { search: 'remove label from issue' })
  expect(output.operations[0]).toBe(
    'DELETE /repos/{owner}/{repo}/issues/{issue_number}/labels/{name} — Remove a label from an issue',
  )
  // Listed by path, the result still needs three parts. The quoted "/advisories: GET" proves that
  // the summaries were dropped.
  const first = await callTool('spec.listOperations')
  expect(first.output).toMatch(/^\[Part 1 of 3\..*"\/advisories: GET"/s)
})

// An operationId, a path with a value in place of its parameter, and a path with a slash at its
// end must lead to the operation as the document writes it.
test.each([
  ['showPet', 'GET /pets/{petId}'],
  [' get /pets/42 ', 'GET /pets/{petId}'],
  ['copy /pets/{petId}/', 'COPY /pets/{petId}'],
])('the operation %s is read with all that it refers to', async (ref, target) => {
  const { output } = await callTool('spec.getOperation', { ref })
  expect(JSON.parse(output)).toMatchObject({ target, pathParameters: [{ name: 'petId' }] })
})

test('a schema is read with every digit and without secrets', async () => {
  const { output } = await callTool('spec.getSchema', { name: ' Pet ' })
  // Read as a JavaScript number, this would come out as 12345678901234567000.
  expect(output).toContain('"maximum": 12345678901234567890')
  expect(output).not.toContain('q7Rt9vBx2LmZ')
  // Plain objects inherit "constructor", so a lookup that follows the prototype would find
  // something here.
  expect((await callTool('spec.getSchema', { name: 'constructor' })).error).toBe(
    'Schema "constructor" does not exist. Available: Pet',
  )
})

test('client code goes to the user, and its beginning to the model', async () => {
  const generate = (args: object) => callTool('clientcode.generate', { ref: 'GET /pets/7', ...args })
  const { output, cards } = await generate({ client: ' Requests ' })
  expect(output).toMatchObject({ ref: 'GET /pets/{petId}', language: 'python', client: 'requests' })
  expect(cards).toMatchObject([{ type: 'client-code', code: expect.stringContaining('import requests') }])
  // An unknown client falls back to another one, but an unknown language is an error that lists
  // the choices.
  expect((await generate({ client: 'unheard-of' })).output).toMatchObject({ client: 'aiohttp' })
  expect((await generate({ language: 'cobol' })).error).toMatch(/"cobol"\. Available: c, csharp, .*, swift$/)
  expect((await generate({ ref: 'pets please' })).error).toBe('Argument "ref" must look like "GET /pets".')
})
