/*
 * Pins down what becomes of a request on its way into a program: how clients are grouped and
 * labelled, and how sendable() settles the host, the credentials, the form fields and the content
 * type. Some tests look at what sendable() returns, others carry it on through buildHttpRequest()
 * or generate(), where the final headers and encoding show. The last test starts from a document
 * instead of a finished request, so it runs through normalize() as well.
 */
import { expect, test } from 'vitest'
import { clientCodeGroups, clientLabel, generateClientCode, sendable } from './client-code'
import { generate } from './generate'
import { buildHttpRequest } from './http-request'
import type { SnippetRequest } from './request'

test('clients stand under their language, in the order of the targets', () => {
  const groups = clientCodeGroups()
  expect(groups.map(({ label }) => label).slice(0, 3)).toEqual(['C', 'C#', 'Clojure'])
  expect(groups.find(({ language }) => language === 'javascript')).toEqual({
    language: 'javascript',
    label: 'JavaScript',
    clients: ['axios', 'fetch', 'jquery', 'ofetch', 'xhr'],
  })
  // The first has no label of its own, so its hyphens become spaces; the second is found in the
  // table of labels.
  expect(['httpx-async', 'java-net-http'].map(clientLabel)).toEqual(['httpx async', 'java.net.http'])
})

// A declared value counts as a media type only if it has a slash: "lo" is replaced by the body's
// type, while "application/json; v=2" stays as it is. For multipart, and for a GET, no header is
// added.
test.each([
  ['POST', 'application/json', undefined, ['application/json']],
  // An example made up for a header that a document should not describe at all.
  ['POST', 'application/json', 'lo', ['application/json']],
  ['POST', 'application/json', 'application/json; v=2', ['application/json; v=2']],
  ['POST', 'multipart/form-data', undefined, []],
  ['GET', 'application/json', undefined, []],
])('%s with a body of %s and the header %s goes out as %j', (method, mediaType, declared, sent) => {
  const headers = declared ? [{ name: 'content-type', in: 'header', value: declared }] : []
  const request: SnippetRequest = {
    method,
    baseUrl: 'http://a.b',
    path: '/',
    parameters: headers,
    headers,
    security: [],
    body: { mediaType, value: {} },
  }
  expect(sendable(request).headers.map(({ value }) => value)).toEqual(sent)
})

// The text is first read into fields, here scope as the list "a" and "b c", and then encoded
// again. Both values of scope must survive that, and the space must come back as %20.
test('a form that is documented as text goes out whole', () => {
  const request: SnippetRequest = {
    method: 'POST',
    baseUrl: 'http://a.b',
    path: '/',
    parameters: [],
    headers: [],
    security: [],
    body: { mediaType: 'application/x-www-form-urlencoded', value: 'grant=code&scope=a&scope=b%20c' },
  }
  expect(generate({ language: 'shell', client: 'curl', request: sendable(request) })).toContain(
    "'grant=code&scope=a&scope=b%20c'",
  )
})

// Leading dots and the slash behind them give way to the sample origin. "//a.b" gets its scheme
// first, so that second step no longer matches it. A host that is a placeholder starts with
// neither and stays.
test.each([
  ['/v1', 'https://api.example.com/v1'],
  ['../v1', 'https://api.example.com/v1'],
  ['//a.b/v1', 'https://a.b/v1'],
  ['{host}/v1', '{host}/v1'],
])('the server %s is called at %s', (baseUrl, address) => {
  const request = { method: 'GET', baseUrl, path: '/', parameters: [], headers: [], security: [] }
  expect(sendable(request).baseUrl).toBe(address)
})

// A place is "header" or "query" with the name. The bearer token takes the Authorization header,
// so the OAuth login and the parameter "a" drop out; the API key takes "key" in the query, so "b"
// drops out. "c" has the same name but is a header, and stays.
test('of the credentials that go to one place, only the first goes out', () => {
  const parameters = [
    { name: 'authorization', in: 'header', value: 'a' },
    { name: 'key', in: 'query', value: 'b' },
    { name: 'key', in: 'header', value: 'c' },
  ]
  const request: SnippetRequest = {
    method: 'GET',
    baseUrl: 'http://a.b',
    path: '/',
    parameters,
    headers: parameters.filter((each) => each.in === 'header'),
    security: [
      { name: 'token', type: 'http', scheme: 'bearer', value: '{{token}}' },
      { name: 'login', type: 'oauth2', value: '{{login}}' },
      { name: 'key', type: 'apiKey', in: 'query', value: '{{key}}' },
    ],
  }
  const { url, headers: sent } = buildHttpRequest(sendable(request))
  expect(url).toBe('http://a.b/?key={{key}}')
  expect(sent).toEqual([
    ['key', 'c'],
    ['Authorization', 'Bearer {{token}}'],
  ])
})

test('who signs in with a name and a password fills in just these', () => {
  const document = {
    openapi: '3.1.0',
    security: [{ login: [] }],
    components: { securitySchemes: { login: { type: 'http', scheme: 'basic' } } },
    paths: { '/pets': { get: {} } },
  }
  const program = generateClientCode(document, { path: '/pets', method: 'get' }, 'shell', 'curl')
  expect(program).toContain("--user '{{name}}:{{password}}'")
  expect(program).not.toContain('Authorization')
})
