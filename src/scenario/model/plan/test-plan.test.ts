/*
 * Checks how operations of small inline OpenAPI documents become scenario plans, and which server
 * a run of such a plan goes to. The tests pass references and a document to the plan builder and
 * compare the values, extracts and assertions of the steps; the last one calls the server resolver
 * directly. They use the real translations, so changed wording of a plan name or an error breaks
 * them too.
 */
import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import { buildApiInventory } from '../../../openapi/inventory/build-inventory'
import { analyzeScenarioDataFlow } from '../flow/data-flow'
import { resolveScenarioServerUrl } from './scenario-server-url'
import { buildTestPlan, variableNameFor } from './test-plan'

const { t } = i18n

test('each name becomes a variable of its own', () => {
  const used = new Set<string>()
  // The order matters, because names are handed out first come, first served: "Id" becomes "id"
  // once its capital is gone, and as the third of its kind it ends as "id3". The name
  // "constructor" stays as it is, since a Set knows only what was added to it.
  const names = ['X-Request-ID', 'page[size]', 'user_id', 'API_KEY', '[]', 'id', 'id', 'Id', 'constructor']
  expect(names.map((name) => variableNameFor(name, used))).toEqual([
    'xRequestId',
    'pageSize',
    'user_id',
    'aPI_KEY',
    'value',
    'id',
    'id2',
    'id3',
    'constructor',
  ])
})

/**
 * Shared by the test of single operations and the one of servers. It mixes the cases that these
 * need: a parameter declared for the whole path by reference, a schema name whose slash is written
 * "~1" in the reference, a required property without a schema ("lost"), and responses with one,
 * several or no exact success.
 */
const document = {
  servers: [{ url: '/v1' }, { url: 'https://{host}' }, { url: 'https://a.example/api/' }],
  paths: {
    '/pets/{id}': {
      parameters: [{ $ref: '#/components/parameters/Id' }],
      get: {
        summary: 'One pet',
        parameters: [
          { name: 'page-size', in: 'query', required: true },
          { name: 'sort', in: 'query' },
          { name: 'session', in: 'cookie', required: true },
        ],
        responses: { 404: {}, 200: {} },
      },
      delete: { responses: { 204: {}, default: {} } },
      put: { responses: { '2XX': {} } },
      head: { responses: { 302: {}, 404: {} } },
    },
    '/pets': {
      post: {
        responses: { 201: {}, 200: {} },
        requestBody: {
          content: { 'application/json': { schema: { $ref: '#/components/schemas/new~1pet' } } },
        },
      },
    },
  },
  components: {
    parameters: { Id: { name: 'id', in: 'path', required: true } },
    schemas: { 'new/pet': { required: ['name', 'id', 'lost'], properties: { id: {}, name: {}, tag: {} } } },
  },
}

test('a body made of several parts is asked for, whatever its members are called', () => {
  const part = { $ref: '#/components/schemas/Login' }
  // One part is a reference and the other stands inline, so required members have to be gathered
  // from both.
  const schema = { allOf: [part, { required: ['2fa'], properties: { '2fa': {} } }] }
  const post = { requestBody: { content: { 'application/json': { schema } } }, responses: {} }
  const composed = {
    paths: { '/sessions': { post } },
    components: { schemas: { Login: { required: ['user'], properties: { user: {} } } } },
  }
  const { plan } = buildTestPlan(['post /sessions'], composed, t)
  const { dataInputs } = analyzeScenarioDataFlow(plan!, buildApiInventory(composed)!)
  // The variable for "2fa" is left open here; what counts is that the data flow, asked next,
  // recognises both placeholders as inputs.
  expect(plan!.steps[0]!.request!.values!.body).toEqual({ user: '{{user}}', '2fa': expect.any(String) })
  expect(dataInputs).toHaveLength(2)
})

/**
 * The id is listed as required but also readOnly, so it must not turn up in any request body built
 * from this schema.
 */
const seats = { required: ['seats', 'id'], properties: { seats: {}, id: { readOnly: true } } }
// In the first row the first alternative is taken, so "x" is not asked for. The other two rows
// make sure that a body counts as JSON by the kind of its media type and not by an exact match
// with "application/json".
test.each([
  ['a choice', 'application/json', { oneOf: [seats, { required: ['x'], properties: { x: {} } }] }],
  ['a type of its own', 'application/vnd.api+json', seats],
  ['a type with its charset', 'application/json; charset=utf-8', seats],
])('of a body as %s the needed members are asked for, and not what the server makes', (_, type, schema) => {
  const post = { requestBody: { content: { [type]: { schema } } }, responses: {} }
  const { plan } = buildTestPlan(['post /a'], { paths: { '/a': { post } } }, t)
  expect(plan!.steps[0]!.request!.values!.body).toEqual({ seats: '{{seats}}' })
})

// The members come from the schema of the items, and the one object built from them is wrapped in
// an array.
test('a list is sent with one item', () => {
  const schema = { type: 'array', items: seats }
  const post = { requestBody: { content: { 'application/json': { schema } } }, responses: {} }
  const { plan } = buildTestPlan(['post /a'], { paths: { '/a': { post } } }, t)
  expect(plan!.steps[0]!.request!.values!.body).toEqual([{ seats: '{{seats}}' }])
})

test('a single operation is tested with all that it must be given', () => {
  // The optional "sort" is missing from the result, while the required cookie is sent. Of 404 and
  // 200 only the latter is a success, so it can be asserted.
  expect(buildTestPlan(['get /pets/{id}'], document, t)).toEqual({
    plan: {
      name: 'Single test · GET /pets/{id}',
      description: 'One pet',
      stopOnFailure: true,
      steps: [
        {
          ref: 'GET /pets/{id}',
          name: 'One pet',
          request: {
            values: {
              path: { id: '{{id}}' },
              query: { 'page-size': '{{pageSize}}' },
              cookie: { session: '{{session}}' },
            },
            assertions: [{ name: 'Responds with 200', assert: 'status', value: 200 }],
          },
        },
      ],
    },
  })
  // Both 200 and 201 are documented, hence no assertion. "lost" is asked for although no property
  // describes it, and the optional "tag" is not.
  const [creating] = buildTestPlan(['POST /pets'], document, t).plan!.steps
  expect(creating!.request).toEqual({
    values: { body: { name: '{{name}}', id: '{{id}}', lost: '{{lost}}' } },
  })
  // "default" does not count as a success, which leaves 204 as the only one.
  const [deleting] = buildTestPlan(['DELETE /pets/{id}'], document, t).plan!.steps
  expect(deleting!.request!.assertions).toMatchObject([{ value: 204 }])
  // Where several answers are right, the document alone judges.
  for (const ref of ['PUT /pets/{id}', 'HEAD /pets/{id}']) {
    // "2XX" is no number that could be compared, and the answers to HEAD include no success at
    // all.
    const [step] = buildTestPlan([ref], document, t).plan!.steps
    expect(step!.request).not.toHaveProperty('assertions')
  }
  expect(buildTestPlan(['users'], document, t).error).toBe('Choose a specific endpoint to test.')
  // The whole reference is put in capitals for the message, the path included.
  expect(buildTestPlan(['get /nowhere'], document, t).error).toBe(
    'Endpoint GET /NOWHERE is not in the specification.',
  )
})

// Forms go through the same selection of required members as JSON, so the optional "to" is left
// out.
test('a form is asked for as other bodies are', () => {
  const schema = { required: ['from'], properties: { from: {}, to: {} } }
  const post = {
    requestBody: { content: { 'application/x-www-form-urlencoded': { schema } } },
    responses: {},
  }
  const { plan } = buildTestPlan(['post /search'], { paths: { '/search': { post } } }, t)
  expect(plan!.steps[0]!.request!.values!.body).toEqual({ from: '{{from}}' })
})

test('of several operations, later ones use what earlier ones answer', () => {
  // Only the title is required, so the id never appears in a request body; it is there to be found
  // in answers.
  const book = { properties: { id: {}, title: {} }, required: ['title'] }
  // Request bodies and responses both keep their schemas under "content", so one helper serves for
  // both.
  const json = (schema: object) => ({ content: { 'application/json': { schema } } })
  const bookId = { name: 'bookId', in: 'path', required: true }
  const one = { responses: { 200: json(book) } }
  const library = {
    paths: {
      '/books': {
        get: { responses: { 200: json({ type: 'array', items: book }) } },
        post: { requestBody: json(book), responses: { 201: json(book) } },
      },
      '/books/{bookId}': {
        parameters: [bookId],
        get: one,
        put: { ...one, requestBody: json(book) },
        delete: {},
      },
      '/books/{bookId}/notes/{id}': { parameters: [bookId, { name: 'id', in: 'path' }], get: {} },
    },
  }
  // Reduces each step to the pair that matters here: what it sends, and what it takes from its
  // answer for later steps.
  const planned = (...refs: string[]) =>
    buildTestPlan(refs, library, t).plan!.steps.map(({ request }) => [request!.values, request!.extract])
  const path = { bookId: '{{bookId}}' }
  const body = { title: '{{title}}' }
  // POST /books is the source because its path, with a slash added, equals what precedes {bookId}
  // in the later paths. The list answers nothing here, as the plan also writes. PUT and the notes
  // reuse the same variable without a second extract, while the id of a note has no earlier answer
  // to come from and stays an input.
  expect(
    planned('POST /books', 'GET /books', 'PUT /books/{bookId}', 'GET /books/{bookId}/notes/{id}'),
  ).toEqual([
    [{ body }, [{ name: 'bookId', from: 'body', path: '$.id' }]],
    [{}, undefined],
    [{ path, body }, undefined],
    [{ path: { ...path, id: '{{id}}' } }, undefined],
  ])
  // Both operations only read, so the first item of the list may supply the id.
  expect(planned('GET /books', 'GET /books/{bookId}')).toEqual([
    [{}, [{ name: 'bookId', from: 'body', path: '$[0].id' }]],
    [{ path }, undefined],
  ])
  // Nobody has said which one may go.
  expect(planned('GET /books', 'DELETE /books/{bookId}')[0]).toEqual([{}, undefined])
})

test('a run goes to the server that was chosen, else to one of the document that the plan names, else to its first', () => {
  // Builds a run with one step that has no server URL of its own, so the outcome depends on the
  // chosen URL, the plan's baseUrl, the protocol and the servers alone.
  const choose = (explicit: string, baseUrl: string, protocol = 'http', servers = document.servers) =>
    resolveScenarioServerUrl(
      { servers },
      explicit,
      { name: '', variables: { baseUrl }, steps: [] },
      [{ endpoint: { protocol }, raw: {} }],
      t,
    )
  // The user's choice wins even though its host is not in the document; blanks around it and
  // slashes at its end are removed.
  expect(choose(' http://b.example// ', 'http://c.example')).toEqual({ serverUrl: 'http://b.example' })
  // "b.example" has no scheme and is passed over. The plan's address is accepted because its
  // origin matches a server of the document; the path may differ.
  expect(choose('b.example', 'https://a.example/v2')).toEqual({ serverUrl: 'https://a.example/v2' })
  expect(choose('', 'http://localhost:3000')).toEqual({ serverUrl: 'http://localhost:3000' })
  // A model's word would else take the user's sign-in there.
  expect(choose('', 'http://c.example')).toEqual({ serverUrl: 'https://a.example/api' })
  // An empty baseUrl is no address, so the document decides.
  expect(choose('', '')).toEqual({ serverUrl: 'https://a.example/api' })
  expect(choose('', '', 'http', [{ url: '/api' }])).toEqual({ serverUrl: 'http://localhost:8080/api' })
  expect(choose('', '', 'http', []).reason).toContain('No absolute server URL.')
  // A websocket step needs no server from the run, so there is neither a URL nor a reason.
  expect(choose('', '', 'websocket', [])).toEqual({})
})
