/*
 * Checks what happens to the gaps of a scanned operation when a person edits it or a proposal is
 * applied to it, and how the outcome gets back into an OpenAPI document. Small builders fill in
 * what a case leaves out, so a row holds little more than the members it is about. The tables run
 * each row through one shared body, which also sets defaults that the rows rely on. The last test
 * goes the whole way: from a document to a scan operation, with its references spelled out,
 * through a proposal and back into a document.
 */
import { expect, test } from 'vitest'
import type { MediaType, OpenApiDocument, Operation, Schema } from '../../openapi/document'
import { applyResolution } from './apply-resolution'
import { buildDocument } from './build-document'
import { isCompleteSchema } from './complete-schema'
import { type DiscoveredRoute, mergeDiscoveredRoutes } from './discovered-routes'
import { gapLabelKey } from './gaps'
import { definedIn } from './in-document'
import { mergeReviewedOperations } from './merge-reviewed-operations'
import type { GapResolution, ScanOperation } from './records'
import { gapReviewsOf } from './scan-result'
import { spelledOut } from './spelled-out'
import { recomputeGaps, toScanOperation } from './to-scan-operation'
import { untypedSchemaLocations } from './untyped-schema-locations'

/**
 * One object stands in inputs and in expected results alike, across nearly all the tests. Code
 * under test that changed its input in place would therefore change the expectation with it, and
 * other cases too.
 */
const text = { type: 'string' }
/**
 * Two schemas that are awkward to refer to. The slash in "a/b" has to be written as "a~1b" in a
 * JSON pointer, so a lookup that does not unescape finds nothing. Node contains itself by way of
 * the items of `children`, so whatever follows references has to notice that it has been there
 * before.
 */
const document = {
  components: {
    schemas: {
      'a/b': text,
      Node: {
        type: 'object',
        properties: { children: { type: 'array', items: { $ref: '#/components/schemas/Node' } } },
      },
    },
  },
} as OpenApiDocument

/**
 * The shape that OpenAPI gives to content: a map from media type to what is sent. Edited
 * operations and whole documents use this one; scan operations use the list that `media` makes.
 */
const json = (schema: Schema): Record<string, MediaType> => ({ 'application/json': { schema } })
/**
 * The same content as a scan operation holds it: a list whose entries carry their media type.
 * Mixing up the two shapes is the easiest mistake to make in a new case.
 */
const media = (schema: Schema) => [{ mediaType: 'application/json', schema }]
/**
 * A scan operation with nothing known and nothing open. The given members are spread last and
 * replace a default as a whole: `gaps: ['odd']` leaves just that one gap, and a list of parameters
 * is not joined to another.
 */
const scanned = (members: Partial<ScanOperation>): ScanOperation => ({
  method: 'GET',
  path: '/pets',
  parameters: [],
  responses: [],
  gaps: [],
  confidence: 'medium',
  ...members,
})

// Completeness goes all the way down: `{ type: 'object' }` passes alone, but fails as soon as one
// of its properties is `{}`. An object may leave its properties unsaid, whereas a list has to say
// what its items are. A description or a default does not count as a type. `true` is a whole
// schema in JSON Schema, one that accepts anything. Node fails although each of its parts has a
// type, because following it never comes to an end.
test.each<[string, unknown, boolean]>([
  ['nothing', undefined, false],
  ['no words', {}, false],
  ['only words about it', { description: 'A pet', default: 1 }, false],
  ['a type', { type: 'object' }, true],
  ['a type and an untyped property', { type: 'object', properties: { name: {} } }, false],
  ['a list of anything', { type: 'array' }, false],
  ['true', true, true],
  ['a reference with an escaped name', { $ref: '#/components/schemas/a~1b' }, true],
  ['a reference elsewhere', { $ref: '#/components/parameters/a' }, false],
  ['a schema that contains itself', { $ref: '#/components/schemas/Node' }, false],
  ['a type with something left open', { ...text, 'x-discovery-incomplete': ['format'] }, false],
  ['a choice with an open end', { oneOf: [text, {}] }, false],
])('%s is all there is to say: %s', (_, schema, complete) => {
  // The document is needed for the rows with references: "a~1b" is complete only because it leads
  // to the text schema there, while a pointer into `parameters` leads to no schema.
  expect(isCompleteSchema(schema, document)).toBe(complete)
})

// Each row has a name, what differs in the scan, the operation after the edit, and the gaps that
// are left. An answer 204 needs no body, so it closes `response-unknown`; a `default` without
// content does not, nor does a reference, even with a 204 beside it. An answer that was typed
// before the edit and is the same afterwards leaves its gap open, since only the summary was
// touched: the order of `content` and `description` makes no change.
test.each<[string, Partial<ScanOperation>, Operation, string[]]>([
  ['an answer without a body', {}, { responses: { 204: {} } }, ['auth-unknown']],
  [
    'a default answer has to say what it holds',
    {},
    { responses: { default: {} } },
    ['response-unknown', 'auth-unknown'],
  ],
  [
    'a reference is not looked into',
    {},
    { responses: { 204: {}, 200: { $ref: '#/components/responses/a' } } },
    ['response-unknown', 'auth-unknown'],
  ],
  [
    'what nobody has edited stays open',
    {
      responses: [
        { statusCode: '200', description: 'OK', content: [{ mediaType: 'application/json', schema: text }] },
      ],
    },
    { summary: 'Pets', responses: { 200: { content: json(text), description: 'OK' } } },
    ['response-unknown', 'auth-unknown'],
  ],
  [
    'both names of a path need a type',
    { path: '/{a}/{b}', gaps: ['path-param-untyped'] },
    { parameters: [{ name: 'a', in: 'path', required: true, schema: text }] },
    ['path-param-untyped'],
  ],
  [
    'a typed path is closed',
    { path: '/{a}', gaps: ['path-param-untyped', 'odd'] },
    { parameters: [{ name: 'a', in: 'path', required: true, schema: text }] },
    ['odd'],
  ],
  ['a path without names is closed at once', { gaps: ['path-param-untyped'] }, {}, []],
  [
    'a stream whose events are typed',
    {},
    { responses: { 200: { content: { 'text/event-stream': { itemSchema: text } } } } },
    ['auth-unknown'],
  ],
  ['a body with all its types', { gaps: ['body-unknown'] }, { requestBody: { content: json(text) } }, []],
])('gaps after an edit: %s', (_, before, edited, gaps) => {
  // A row without gaps of its own starts with these two. One that names gaps replaces both, which
  // is why the rows about paths and bodies expect no `auth-unknown`. Where that gap is there, it
  // stays in each row, as none of the edits says anything about security.
  const base = scanned({ gaps: ['response-unknown', 'auth-unknown'], ...before })
  // The comparison is exact, order included. `path-param-untyped` is measured against the names in
  // the path: "/{a}/{b}" with only `a` typed keeps it, "/{a}" with `a` typed loses it, and "/pets"
  // has no names, so an edit that says nothing at all closes it. A gap that the code does not
  // know, such as `odd`, is passed on untouched.
  expect(recomputeGaps(base, edited, document)).toEqual(gaps)
})

// The two gaps ask different things: whether there is a body that is known at all, and whether
// every kind of it is described to the end. The steps below close them one after the other, so the
// second proposal has to be applied to the result of the first and not to the operation at the
// start.
test('a gap stays open until all that it names is known: of two kinds of body, one may say more', () => {
  // Both kinds are open, in different ways: the JSON body has no schema, and the form has one with
  // a field that says nothing.
  const content = [
    { mediaType: 'application/json' },
    { mediaType: 'multipart/form-data', schema: { type: 'object', properties: { file: {} } } },
  ]
  const open = scanned({ gaps: ['body-unknown', 'body-schema-unknown'], requestBody: { content } })
  const bodySchema = { type: 'object', properties: { name: text } }
  const resolution = { bodySchema, confidence: 'high', rationale: '' } as const
  // A field called `name` tells nothing about `file`, so the form is as open as before. The body
  // as such counts as known now, hence one gap goes and the other stays.
  const first = applyResolution(open, resolution)!
  expect(first.gaps).toEqual(['body-schema-unknown'])
  const file = { type: 'string', format: 'binary' }
  // Takes over confidence and rationale and replaces the schema as a whole. It describes just the
  // field that the first proposal left open, and with that nothing is left to ask.
  const rest = { ...resolution, bodySchema: { type: 'object', properties: { file } } }
  expect(applyResolution(first, rest)!.gaps).toEqual([])

  // The same rule for an edit by hand: JSON is typed, but XML beside it has no schema. One kind
  // without a type is enough to keep both gaps, so the result is the list that the operation had
  // at the start.
  const edited = { requestBody: { content: { ...json(text), 'application/xml': {} } } }
  expect(recomputeGaps(open, edited, document)).toEqual(open.gaps)
})

// Guards against a budget that is used up from the front, where early operations would get long
// excerpts and late ones short or empty ones.
test('of thousands of open operations, the last ones are shown with as much code as the first', () => {
  // Each has a path of its own, so that no two are the same operation, and an open gap, without
  // which there would be nothing to ask about it.
  const operations = Array.from({ length: 2000 }, (_, at) =>
    scanned({ path: `/pets/${at}`, gaps: ['response-unknown'] }),
  )
  // The reader is told how much room it has and fills it to the last character. The length of what
  // it returns is thus the room that the operation was given, and no source files are needed.
  const reviews = gapReviewsOf({ operations, components: [], unresolved: [] }, (_, __, room) =>
    'x'.repeat(room),
  )
  // As a set, equal lengths fall together into one. With 2000 operations an uneven share would
  // show up as a second number, and an empty result as a set with nothing in it. At 2500
  // characters each, the code of all of them comes to five million.
  expect(new Set(reviews.map(({ request }) => request.handlerSource.length))).toEqual(new Set([2500]))
})

// The edit is the new truth for what an operation says, and the scan only for where it stands in
// the code. `origin` has no place in the edited operation and has to be carried over; `review` is
// dropped, as it speaks of the operation before the edit.
test('an edited operation keeps where it came from, and loses what a model said', () => {
  const origin = { file: 'a.ts', line: 3 }
  const review = { outcome: 'applied', at: '', model: '' } as const
  const edited = { summary: 'Pets', responses: { 200: { description: 'OK', content: json(text) } } }
  // The tags go as well: the edited operation has none, so they count as taken out and are not
  // filled up from the scan. The content comes back as a list, in the shape that scan operations
  // use. `toEqual` takes a member that is undefined for one that is absent.
  expect(toScanOperation(scanned({ origin, review, tags: ['a'] }), edited, document)).toEqual({
    ...scanned({ origin, summary: 'Pets' }),
    responses: [
      { statusCode: '200', description: 'OK', content: [{ mediaType: 'application/json', schema: text }] },
    ],
  })
})

// The places are texts for a reader, and their notation is part of what is checked: the media type
// in brackets, `[]` for the items of a list, a dot before a property, and the index from zero for
// an alternative.
test('names the places whose schemas say nothing', () => {
  // Without schemas to look in, the reference "#/x" can't be followed and is not reported. An
  // example does not say what a field is, so `name` is listed; a default does say something here,
  // so only the middle one of the three alternatives is. The events of the stream have a type
  // through `itemSchema`.
  const operation = {
    parameters: [
      { in: 'query', name: 'id', schema: {} },
      { in: 'query', name: 'filter', content: {} },
    ],
    requestBody: { content: json({ type: 'array', items: { properties: { name: { example: 1 } } } }) },
    responses: {
      200: { content: json({ anyOf: [{ $ref: '#/x' }, {}, { default: 1 }] }) },
      201: { content: { 'text/event-stream': { itemSchema: text } } },
    },
  }
  expect(untypedSchemaLocations(operation)).toEqual([
    'query.id',
    'requestBody (application/json)[].name',
    'responses.200 (application/json).anyOf[1]',
  ])
  // The list is cut off: 60 parameters without a type give 50 places. Whoever counts the places
  // therefore can't tell 50 from more.
  const parameters = Array.from({ length: 60 }, (_, index) => ({ in: 'query', name: `${index}`, schema: {} }))
  expect(untypedSchemaLocations({ parameters })).toHaveLength(50)
  // `next` leads back to Node, so the walk has to end by itself. In OpenAPI a field with
  // `readOnly` belongs to answers and not to what is sent.
  const Node = { properties: { size: { readOnly: true }, next: { $ref: '#/components/schemas/Node' } } }
  const node = json({ $ref: '#/components/schemas/Node' })
  // Body and answer refer to the same schema, yet `size` is listed once, under the answer: nobody
  // sends a read-only field, so its type is no open question in a request. The second argument is
  // what makes the reference count at all.
  expect(
    untypedSchemaLocations(
      { requestBody: { content: node }, responses: { 200: { content: node } } },
      { Node },
    ),
    'what is referred to counts where it is known',
  ).toEqual(['responses.200 (application/json).size'])
  // Page leaves two things open, the items of its list and `next`. The schema beside it in `allOf`
  // gives a type to the items and has nothing to say about `next`.
  const Page = { properties: { items: { type: 'array', items: {} }, next: {} } }
  const page = { allOf: [{ $ref: '#/components/schemas/Page' }, { properties: { items: { items: text } } }] }
  // All parts of an `allOf` hold together, so each has to be looked at along with its neighbours.
  // Judged alone, the first part would add a place for its items. The one that remains is named
  // after the part it stands in, `allOf[0]`, and not after the schema that this refers to.
  expect(
    untypedSchemaLocations({ responses: { 200: { content: json(page) } } }, { Page }),
    'what stands beside it may say it',
  ).toEqual(['responses.200 (application/json).allOf[0].next'])
  // An operation that isn't there has no open places; callers need no check of their own.
  expect(untypedSchemaLocations(undefined)).toEqual([])
})

// New routes go to the end and old ones fall out at the front, so the order of the list is also
// the order of age.
test('lists the newest 500 routes, each once', () => {
  const routes = Array.from(
    { length: 500 },
    (_, index): DiscoveredRoute => ({ method: 'GET', path: `/${index}` }),
  )
  // Exactly as many as there is room for: nothing is dropped yet, and one more will be one too
  // many.
  const all = mergeDiscoveredRoutes([], routes)
  // "get" and "GET" are the same method, so this route is known already. The whole list is
  // compared, which shows that a route seen again keeps its place and does not move to the end as
  // the newest.
  expect(mergeDiscoveredRoutes(all, [{ method: 'get', path: '/7' }])).toEqual(all)
  // Number 501 pushes out the oldest: "/0" is gone, "/1" is first now, and the new route is last,
  // its method in capitals.
  const more = mergeDiscoveredRoutes(all, [{ method: 'post', path: '/new' }])
  expect([more.length, more[0], more.at(-1)]).toEqual([
    500,
    { method: 'GET', path: '/1' },
    { method: 'POST', path: '/new' },
  ])
})

// Four things come together: the document as it is, the document made from the result, and the
// operations before and after. Only what differs between the last two may reach the first, since
// somebody may have written in it meanwhile.
test('a review brings in what it changed, and nothing else', () => {
  const before = scanned({ summary: 'Pets', parameters: [{ name: 'q', in: 'query', schema: {} }] })
  // The type of `q` is the one difference. The summary is the same in both, which is why the one
  // in the document wins over it further down.
  const after = { ...before, parameters: [{ name: 'q', in: 'query', schema: text }] }
  // Full of things that the scan never said: another summary, a description, an example beside the
  // schema of `q`, and an answer. Each of them would be lost if the operation were replaced as a
  // whole.
  const base = {
    paths: {
      '/pets': {
        get: {
          summary: 'Our pets',
          description: 'By hand',
          parameters: [{ name: 'q', in: 'query', schema: {}, example: 'cat' }],
          responses: { 200: { description: 'Mine' } },
        },
      },
    },
    components: { schemas: { Pet: { type: 'object', title: 'Pet' } } },
  } as OpenApiDocument
  // Pet is the same schema as above with its keys in another order, which must not count as a
  // conflict. "/else" is a path that the document does not have.
  const reviewed = {
    paths: {
      '/pets': { get: { summary: 'Pets', parameters: [{ name: 'q', in: 'query', schema: text }] } },
      '/else': { get: {} },
    },
    components: { schemas: { Pet: { title: 'Pet', type: 'object' } } },
  } as OpenApiDocument
  const merged = mergeReviewedOperations(base, reviewed, [before], [after, scanned({ path: '/else' })])
  // The parameter is merged member by member: `schema` goes from `{}` to text while `example`
  // stays. "/else" is not added, though the result and the list of operations both have it, as a
  // path that the document lacks is not brought back this way.
  expect(merged.paths).toEqual({
    '/pets': {
      get: {
        ...base.paths!['/pets']!.get!,
        parameters: [{ name: 'q', in: 'query', schema: text, example: 'cat' }],
      },
    },
  })
  // Security schemes are more lenient than schemas: two that differ only in that one has a
  // description are the same scheme, and the description is taken over.
  const token = { type: 'apiKey', in: 'header', name: 'Authorization' }
  const withToken = (more: object) =>
    ({ components: { securitySchemes: { token: { ...token, ...more } } } }) as unknown as OpenApiDocument
  const described = withToken({ description: 'Token <key>' })
  expect(mergeReviewedOperations(withToken({}), described, [], [])).toMatchObject(described)
  // The same name for two different types. Neither may win silently, as other operations can refer
  // to Pet, so the merge stops and names the section and the component.
  const conflict = { components: { schemas: { Pet: text } } } as OpenApiDocument
  expect(() => mergeReviewedOperations(base, conflict, [], [])).toThrow(
    'Conflicting OpenAPI component: schemas/Pet',
  )
})

// The key is made from the name of the gap, with underscores for hyphens. A gap may come from
// elsewhere under a name that has no text, and undefined lets the caller see that.
test('only known gaps have a text', () => {
  expect([gapLabelKey('path-param-untyped'), gapLabelKey('odd')]).toEqual([
    'codeScan.gap_path_param_untyped',
    undefined,
  ])
})

// The field has words but no type, the proposal a type but no words. Neither replaces the other:
// the result has to hold both.
test('what a person wrote of a field stays when a model proposes its type', () => {
  const body = { type: 'object', properties: { name: { description: 'As on the invoice' } } }
  const operation = scanned({ requestBody: { content: [{ mediaType: 'application/json', schema: body }] } })
  const bodySchema = { type: 'object', properties: { name: { type: 'string' } } }
  // If nothing came back, the chain would end in undefined and the match would fail, so no
  // separate check is needed. Only the named members are compared, and the schema may carry marks
  // besides.
  expect(
    applyResolution(operation, { bodySchema, confidence: 'high' })?.requestBody?.content[0]?.schema,
  ).toMatchObject({
    properties: { name: { description: 'As on the invoice', type: 'string' } },
  })
})

// OpenAPI describes these two headers elsewhere, as security and as content, and ignores
// parameters of that name. `Authorization` is dropped even though the proposal lists it as
// required, and `X-Shop`, which is not in that list, becomes an optional parameter.
test('headers that say who calls, or what is sent, are no parameters', () => {
  const properties = { Authorization: text, 'Content-Type': text, 'X-Shop': text }
  const headerSchema = { type: 'object', properties, required: ['Authorization'] }
  const proposed = applyResolution(scanned({ parameters: [] }), { headerSchema, confidence: 'high' })
  expect(proposed?.parameters.map(({ name, required }) => [name, required])).toEqual([['X-Shop', false]])
})

// A row has a name, what differs in the scan, the proposal, and the part of the result that
// matters. In a proposal, `{ not: {} }` for a field or parameter says that there is none, and null
// for a status says that it is not answered. `x-discovery-incomplete` says that the proposal
// itself knows only a part, which keeps or opens a gap. A field that the proposal doesn't mention
// normally stays, unless it says that there are no others, as with `additionalProperties: false`.
test.each<[string, Partial<ScanOperation>, Partial<GapResolution>, object]>([
  [
    'one property of a type that is referred to',
    {
      responses: [
        { statusCode: '200', description: '', content: media({ $ref: '#/components/schemas/Pet' }) },
      ],
    },
    { responseSchemas: { 200: { properties: { size: text } } } },
    {
      gaps: ['query-unknown'],
      responses: [{ content: [{ schema: { properties: { name: text, size: text }, required: ['name'] } }] }],
    },
  ],
  [
    'an answer that nobody knew, but for one of its fields',
    { gaps: ['response-unknown'], responses: [] },
    { responseSchemas: { 200: { properties: { name: text, size: {} } } } },
    { gaps: ['response-schema-unknown'] },
  ],
  [
    'one property of the items of a list, and one that is not there',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            type: 'array',
            items: { type: 'object', properties: { id: text, url: {}, old: {} }, required: ['id', 'old'] },
          }),
        },
        { statusCode: '500', description: '', content: media({}) },
      ],
    },
    { responseSchemas: { 200: { type: 'array', items: { properties: { url: text, old: { not: {} } } } } } },
    {
      gaps: ['query-unknown'],
      responses: [
        { content: [{ schema: { items: { properties: { id: text, url: text }, required: ['id'] } } }] },
        {},
      ],
    },
  ],
  [
    'fields of one of several alternatives',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { type: 'object', properties: { data: text, error: text } },
              { type: 'object', properties: { data: { type: 'object', properties: { id: text, url: {} } } } },
              { type: 'null' },
            ],
          }),
        },
      ],
    },
    { responseSchemas: { 200: { properties: { data: { properties: { url: text } } } } } },
    {
      gaps: ['query-unknown'],
      responses: [
        {
          content: [
            {
              schema: {
                anyOf: [
                  { properties: { data: text, error: text } },
                  { properties: { data: { properties: { id: text, url: text } } } },
                  { type: 'null' },
                ],
              },
            },
          ],
        },
      ],
    },
  ],
  [
    'what one alternative leaves open and another does not, and what stands for both',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [{ id: text, name: text }, undefined].map((properties) => ({
              properties: { bids: { type: 'array', items: properties ? { properties } : {} } },
            })),
          }),
        },
        {
          statusCode: '201',
          description: '',
          content: media({ anyOf: [{ properties: { id: text, by: {} } }, { properties: { by: text } }] }),
        },
      ],
    },
    {
      responseSchemas: {
        200: { properties: { bids: { type: 'array', items: { properties: { id: text } } } } },
        201: { type: 'object', properties: { id: text, by: text } },
      },
    },
    {
      gaps: ['query-unknown'],
      responses: [
        {
          content: [
            {
              schema: {
                anyOf: [
                  { properties: { bids: { items: { properties: { id: text, name: text } } } } },
                  { properties: { bids: { items: { properties: { id: text } } } } },
                ],
              },
            },
          ],
        },
        { content: [{ schema: { type: 'object', properties: { id: text, by: text } } }] },
      ],
    },
  ],
  [
    'that there are types which the document has not',
    { requestBody: { content: media({}) }, gaps: ['body-schema-unknown'] },
    {
      bodySchema: {
        properties: { pet: { $ref: '#/components/schemas/Pet' }, toy: { $ref: '#/components/schemas/Toy' } },
      },
    },
    {
      gaps: ['body-schema-unknown'],
      requestBody: {
        content: [{ schema: { properties: { pet: { $ref: '#/components/schemas/Pet' }, toy: {} } } }],
      },
    },
  ],
  [
    'a page, a redirect, and that there are no parameters',
    {
      responses: ['200', 'default'].map((statusCode) => ({
        statusCode,
        description: '',
        content: media({}),
      })),
    },
    {
      querySchema: { type: 'object', properties: {} },
      responseSchemas: {
        200: { ...text, contentMediaType: 'text/html' },
        302: { not: {} },
        default: { not: {} },
      },
    },
    {
      gaps: [],
      parameters: [],
      responses: [{ content: [{ mediaType: 'text/html', schema: text }] }, { statusCode: '302' }],
    },
  ],
  [
    'which parameters are needed',
    { parameters: ['a', 'b'].map((name) => ({ name, in: 'query', required: false, schema: text })) },
    { querySchema: { properties: { a: text, b: { not: {} }, c: text }, required: ['a'] } },
    {
      gaps: ['response-schema-unknown'],
      parameters: [
        { name: 'a', required: true },
        { name: 'c', required: false },
      ],
    },
  ],
  [
    'that there are more parameters than it knows',
    { parameters: [] },
    { querySchema: { properties: { a: text }, 'x-discovery-incomplete': ['properties'] } },
    { gaps: ['query-unknown', 'response-schema-unknown'], parameters: [{ name: 'a' }] },
  ],
  [
    'which of all fields are needed, also of those that it does not describe',
    {
      requestBody: {
        content: media({ properties: { a: text, b: text, c: {} }, required: ['a', 'b'] }),
      },
    },
    { bodySchema: { properties: { c: text }, required: ['a'] } },
    { requestBody: { content: [{ schema: { properties: { b: text, c: text }, required: ['a'] } }] } },
  ],
  [
    'the type of a variable in the path, and of which kind a body is',
    {
      gaps: ['path-param-untyped'],
      parameters: [{ name: 'id', in: 'path', required: true, schema: {} }],
      requestBody: { content: [...media({}), { mediaType: 'multipart/form-data', schema: text }] },
    },
    {
      pathSchema: { properties: { id: { type: 'integer' }, other: text } },
      querySchema: { properties: { id: text } },
      bodySchema: { ...text, contentMediaType: 'application/json' },
    },
    {
      gaps: [],
      parameters: [
        { in: 'path', required: true, schema: { type: 'integer' } },
        { in: 'query', name: 'id', required: false, schema: text },
      ],
      requestBody: { content: media(text) },
    },
  ],
  [
    'that something else is asked of callers',
    { gaps: ['auth-unknown'], security: [{ key: [] }] },
    {
      signIn: [
        { type: 'http', scheme: 'bearer' },
        [
          { type: 'http', scheme: 'bearer' },
          { type: 'apiKey', in: 'header', name: 'X-Shop' },
        ],
        {},
      ],
    },
    {
      gaps: [],
      security: [{ bearerAuth: [] }, { bearerAuth: [], shop: [] }, {}],
      securitySchemes: { bearerAuth: { type: 'http', scheme: 'bearer' } },
    },
  ],
  [
    'which alternatives there are, and what is missing in one',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { type: 'array', items: text },
              { type: 'object', properties: { name: text, size: {} } },
              { type: 'object', properties: { code: text } },
            ],
          }),
        },
      ],
    },
    { responseSchemas: { 200: { anyOf: [{ properties: { size: text } }, { properties: { code: text } }] } } },
    {
      gaps: ['query-unknown'],
      responses: [
        {
          content: [
            {
              schema: {
                anyOf: [{ properties: { name: text, size: text } }, { properties: { code: text } }],
              },
            },
          ],
        },
      ],
    },
  ],
  [
    'that nothing is answered as the contract says',
    { gaps: [], responses: [{ statusCode: '200', description: '' }] },
    { responseSchemas: { 200: null } },
    { responses: [{ statusCode: 'default' }] },
  ],
  [
    'what no code proves, and in which forms a file comes',
    { gaps: [], security: [], responses: [{ statusCode: '200', description: '' }] },
    {
      signIn: 'right',
      unproven: ['path', 'signIn'],
      responseSchemas: { 200: { ...text, contentMediaType: ['image/png', 'image/jpeg'] } },
    },
    {
      gaps: ['path-dynamic', 'auth-unknown'],
      confidence: 'medium',
      responses: [{ content: [{ mediaType: 'image/png' }, { mediaType: 'image/jpeg' }] }],
    },
  ],
  [
    'that a call needs no body, or one of two fields, and each form of its answer, of any status',
    {
      gaps: [],
      requestBody: {
        required: true,
        content: media({ type: 'object', properties: { id: text, name: text }, required: ['id'] }),
      },
      responses: [{ statusCode: '200', description: '' }],
    },
    {
      bodyRequired: false,
      bodySchema: { anyOf: [{ required: ['id'] }, { required: ['name'] }], required: [] },
      responseSchemas: {
        200: null,
        '4XX': [
          { ...text, contentMediaType: 'text/plain' },
          { properties: { a: text } },
          { type: 'array', items: text },
        ],
        default: { not: {} },
      },
    },
    {
      gaps: [],
      requestBody: {
        required: false,
        content: media({
          properties: { id: text, name: text },
          anyOf: [{ required: ['id'] }, { required: ['name'] }],
        }),
      },
      responses: [
        {
          content: [
            { mediaType: 'text/plain', schema: text },
            {
              mediaType: 'application/json',
              schema: { anyOf: [{ properties: { a: text } }, { items: text }] },
            },
          ],
        },
        { statusCode: 'default', description: 'Response' },
      ],
    },
  ],
  [
    'that a variable of the path is no query',
    {
      parameters: ['path', 'query'].map((place) => ({ name: 'id', in: place, required: true, schema: text })),
    },
    { querySchema: { properties: { id: { not: {} } } } },
    { parameters: [{ in: 'path', schema: text }] },
  ],
  [
    'a field of something that is put together of others, and one of the values of a map',
    {
      gaps: [],
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            allOf: [
              { $ref: '#/components/schemas/Pet' },
              { type: 'object', properties: { tags: { additionalProperties: { properties: { a: text } } } } },
            ],
          }),
        },
      ],
    },
    {
      responseSchemas: {
        200: {
          properties: { size: text, tags: { additionalProperties: { properties: { b: text } } } },
          'x-discovery-incomplete': ['properties'],
        },
      },
    },
    {
      gaps: ['response-schema-unknown'],
      responses: [
        {
          content: [
            {
              schema: {
                properties: {
                  name: text,
                  size: text,
                  tags: { additionalProperties: { properties: { a: text, b: text } } },
                },
                required: ['name'],
              },
            },
          ],
        },
      ],
    },
  ],
  [
    'what is in a map, except for a part of that',
    { gaps: ['response-schema-unknown'], responses: [{ statusCode: '200', description: '' }] },
    {
      responseSchemas: {
        200: {
          type: 'object',
          additionalProperties: { properties: { a: { 'x-discovery-incomplete': ['properties'] } } },
        },
      },
    },
    { gaps: ['response-schema-unknown'] },
  ],
  [
    'which kinds there are, and one field of those that are put together of others',
    {
      gaps: [],
      requestBody: {
        content: media({
          description: 'Any',
          anyOf: [{ properties: { a: text, b: text } }, { properties: { a: text } }],
        }),
      },
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            oneOf: ['cat', 'dog'].map((kind) => ({
              allOf: [
                { type: 'object', properties: { name: text } },
                { type: 'object', properties: { [kind]: text } },
              ],
            })),
          }),
        },
      ],
    },
    {
      bodySchema: { anyOf: [{ properties: { a: text, b: text } }, { properties: { a: text } }] },
      responseSchemas: { 200: { type: 'object', properties: { dog: { type: 'integer' } } } },
    },
    {
      gaps: [],
      requestBody: {
        content: media({
          description: 'Any',
          anyOf: [
            { properties: { a: text, b: text } },
            { properties: expect.not.objectContaining({ b: text }) },
          ],
        }),
      },
      responses: [
        {
          content: media({
            oneOf: [
              { allOf: [{ properties: { name: text } }, { properties: { cat: text } }] },
              { properties: { name: text, dog: { type: 'integer' } } },
            ],
          }),
        },
      ],
    },
  ],
  [
    'which alternative it means by the kind that this names',
    {
      gaps: [],
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            oneOf: ['cat', 'dog'].map((kind) => ({
              type: 'object',
              properties: { kind: { const: kind }, [`${kind}s`]: text },
            })),
          }),
        },
      ],
    },
    {
      responseSchemas: {
        200: {
          oneOf: ['fish', 'dog'].map((kind) => ({ properties: { kind: { const: kind }, name: text } })),
        },
      },
    },
    {
      gaps: [],
      responses: [
        {
          content: media({
            oneOf: [
              { properties: expect.not.objectContaining({ cats: text }) },
              { properties: { kind: { const: 'dog' }, dogs: text, name: text } },
            ],
          }),
        },
      ],
    },
  ],
  [
    'that something may be null, and one of its fields',
    {
      gaps: [],
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({ type: 'object', properties: { owner: { $ref: '#/components/schemas/Pet' } } }),
        },
      ],
    },
    {
      responseSchemas: {
        200: { properties: { owner: { anyOf: [{ properties: { size: text } }, { type: 'null' }] } } },
      },
    },
    {
      gaps: [],
      responses: [
        {
          content: media({
            properties: { owner: { anyOf: [{ properties: { name: text, size: text } }, { type: 'null' }] } },
          }),
        },
      ],
    },
  ],
  [
    'what a thing of unknown type is',
    {
      gaps: ['body-schema-unknown'],
      requestBody: {
        content: media({
          anyOf: [
            { type: 'object', additionalProperties: {} },
            { type: 'array', items: {} },
          ],
          'x-discovery-incomplete': ['type'],
        }),
      },
    },
    { bodySchema: { properties: { a: text } } },
    { gaps: [], requestBody: { content: media({ type: 'object', properties: { a: text } }) } },
  ],
  [
    'that a list of two kinds of things is one',
    {
      gaps: ['response-schema-unknown'],
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { type: 'array', items: text },
              { type: 'array', items: { type: 'integer' } },
            ],
          }),
        },
      ],
    },
    { responseSchemas: { 200: { type: 'array' } } },
    { gaps: [], responses: [{ content: [{ schema: { anyOf: [{ items: text }, { type: 'array' }] } }] }] },
  ],
  [
    'headers of answers, also of one that was not known',
    {
      responses: [
        {
          statusCode: '200',
          description: 'OK',
          headers: { location: { description: 'Here', schema: {} }, Old: {} },
        },
      ],
    },
    {
      responseHeaders: {
        200: { properties: { Location: text, Old: { not: {} } }, required: ['Location'] },
        206: { properties: { 'X-Pages': { ...text, description: 'How many' } } },
      },
    },
    {
      responses: [
        {
          statusCode: '200',
          description: 'OK',
          headers: {
            Location: { description: 'Here', required: true, schema: { ...text, 'x-ai-inferred': true } },
          },
        },
        {
          statusCode: '206',
          headers: { 'X-Pages': { description: 'How many', schema: { ...text, 'x-ai-inferred': true } } },
        },
      ],
    },
  ],
  [
    'that callers are asked for what it says',
    { gaps: ['auth-unknown'], security: [{ key: [] }] },
    { signIn: 'right' },
    { gaps: [], security: [{ key: [] }], confidence: 'high' },
  ],
  [
    'one field of something that may be null, and only the media type of a body',
    {
      requestBody: { content: media({ type: 'array', items: text }) },
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({ anyOf: [{ $ref: '#/components/schemas/Pet' }, { type: 'null' }] }),
        },
      ],
    },
    {
      bodySchema: { contentMediaType: 'application/json' },
      responseSchemas: { 200: { anyOf: [{ properties: { size: text } }, { type: 'null' }] } },
    },
    {
      requestBody: { content: [{ schema: { type: 'array', items: text } }] },
      responses: [
        { content: [{ schema: { anyOf: [{ properties: { name: text, size: text } }, { type: 'null' }] } }] },
      ],
    },
  ],
  [
    'who calls, by a cookie and a header that were parameters',
    {
      parameters: [
        { name: 'session', in: 'cookie', schema: text },
        { name: 'x-shop', in: 'header', schema: text },
        { name: 'old', in: 'cookie', schema: text },
        { name: 'town', in: 'cookie', schema: text },
      ],
    },
    {
      signIn: [
        { type: 'apiKey', in: 'cookie', name: 'session' },
        { type: 'apiKey', in: 'header', name: 'X-Shop' },
      ],
      cookieSchema: { properties: { old: { not: {} } } },
    },
    { parameters: [{ name: 'town' }], security: [{ cookieAuth: [] }, { shop: [] }] },
  ],
  [
    'how the fields of a list are written, which was empty elsewhere',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            type: 'array',
            maxItems: 0,
            items: { type: 'object', properties: { is_sold: text, id: text }, required: ['is_sold'] },
          }),
        },
      ],
    },
    { responseSchemas: { 200: { type: 'array', items: { properties: { isSold: { type: 'boolean' } } } } } },
    {
      responses: [
        {
          content: media({
            type: 'array',
            items: {
              type: 'object',
              properties: { isSold: { type: 'boolean' }, id: text },
              required: ['isSold'],
            },
            'x-ai-inferred': true,
          }),
        },
      ],
    },
  ],
  [
    'all of what was thought to be one of two',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { $ref: '#/components/schemas/Pet' },
              { type: 'object', properties: { name: text, old: text } },
            ],
          }),
        },
      ],
    },
    { responseSchemas: { 200: { properties: { name: text, size: { type: 'integer' }, old: { not: {} } } } } },
    {
      responses: [
        { content: media({ type: 'object', properties: { name: text, size: { type: 'integer' } } }) },
      ],
    },
  ],
  [
    'which fields each of two things has that share some',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { type: 'object', properties: { id: {}, name: {}, town: text } },
              { type: 'object', properties: { size: text } },
            ],
          }),
        },
      ],
    },
    {
      responseSchemas: {
        200: {
          anyOf: [
            { properties: { id: text, name: text } },
            { properties: { id: text, name: text, size: text } },
          ],
        },
      },
    },
    {
      responses: [
        {
          content: [
            {
              schema: {
                anyOf: [
                  { type: 'object', properties: { id: text, name: text, town: text } },
                  { type: 'object', properties: { size: text, id: text, name: text } },
                ],
                'x-ai-inferred': true,
              },
            },
          ],
        },
      ],
    },
  ],
  [
    'that an object may have any keys in place of those that it was thought to have',
    {
      responses: [
        {
          statusCode: '503',
          description: '',
          content: media({ type: 'object', properties: { old: text }, required: ['old'] }),
        },
      ],
    },
    { responseSchemas: { 503: { type: 'object', additionalProperties: text } } },
    { responses: [{ content: [{ schema: { type: 'object', additionalProperties: text } }] }] },
  ],
  [
    'that something is never null',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({ anyOf: [{ $ref: '#/components/schemas/Pet' }, { type: 'null' }] }),
        },
      ],
    },
    { responseSchemas: { 200: { anyOf: [{ properties: { size: text } }] } } },
    { responses: [{ content: [{ schema: { type: 'object', properties: { name: text, size: text } } }] }] },
  ],
  [
    'what else something is, and whether it can be null',
    {
      responses: ['200', '201'].map((statusCode) => ({
        statusCode,
        description: '',
        content: media({
          properties: {
            one: { anyOf: [{ $ref: '#/components/schemas/Pet' }, { type: 'null' }] },
            other: { type: ['object', 'null'], properties: { name: text } },
          },
        }),
      })),
    },
    {
      responseSchemas: {
        200: { properties: { one: { properties: { size: text } }, other: { properties: { size: text } } } },
        201: {
          properties: {
            one: { type: 'object', properties: { size: text } },
            other: { type: 'object', properties: { size: text } },
          },
        },
      },
    },
    {
      responses: [
        {
          one: { anyOf: [{ properties: { size: text } }, { type: 'null' }] },
          other: { type: ['object', 'null'] },
        },
        {
          one: { type: 'object', properties: { name: text, size: text } },
          other: { type: 'object', properties: { name: text, size: text } },
        },
      ].map((properties) => ({ content: [{ schema: { properties } }] })),
    },
  ],
  [
    'that each call is refused',
    { gaps: ['response-unknown'], responses: [{ statusCode: '403', description: 'No' }] },
    { responseSchemas: { 200: null } },
    { gaps: [], responses: [{ statusCode: '403', description: 'No' }] },
  ],
  [
    'that there are no other fields',
    { requestBody: { content: media({ properties: { name: text, old: text }, required: ['name', 'old'] }) } },
    { bodySchema: { type: 'object', properties: { name: text }, additionalProperties: false } },
    { requestBody: { content: [{ schema: { properties: { name: text }, required: ['name'] } }] } },
  ],
  [
    'that a list is always empty',
    {
      gaps: ['response-schema-unknown'],
      responses: [{ statusCode: '200', description: '', content: media({ type: 'array' }) }],
    },
    { responseSchemas: { 200: { type: 'array', maxItems: 0 } } },
    { gaps: [] },
  ],
  [
    'that a text is JSON',
    {
      requestBody: { content: [{ mediaType: 'text/plain', schema: text }] },
      responses: [
        { statusCode: '200', description: '', content: [{ mediaType: 'text/plain', schema: text }] },
      ],
    },
    { bodySchema: { type: 'object', properties: { id: text } }, responseSchemas: { 200: text } },
    {
      requestBody: { content: [{ mediaType: 'application/json', schema: { properties: { id: text } } }] },
      responses: [{ content: [{ mediaType: 'text/plain', schema: text }] }],
    },
  ],
  [
    'that a token has a prefix, and another one another',
    { security: [] },
    {
      signIn: [
        { type: 'apiKey', in: 'header', name: 'Authorization', description: 'JWT <token>' },
        { type: 'apiKey', in: 'header', name: 'Authorization', description: 'Key <key>' },
      ],
    },
    {
      security: [{ token: [] }, { apiKey: [] }],
      securitySchemes: { token: { description: 'JWT <token>' }, apiKey: { description: 'Key <key>' } },
    },
  ],
  [
    'one of several alternatives within others, and what else a known type has',
    {
      responses: [
        {
          statusCode: '200',
          description: '',
          content: media({
            anyOf: [
              { anyOf: ['cat', 'dog'].map((kind) => ({ properties: { kind: { const: kind }, old: text } })) },
              { properties: { code: text } },
            ],
          }),
        },
      ],
    },
    {
      responseSchemas: {
        200: {
          anyOf: [
            { properties: { kind: { const: 'dog' }, old: { not: {} } } },
            { $ref: '#/components/schemas/Pet', properties: { age: text } },
          ],
        },
      },
    },
    {
      responses: [
        {
          content: [
            {
              schema: {
                anyOf: [
                  { properties: { kind: { const: 'dog' } } },
                  { properties: { name: text, age: text } },
                ],
              },
            },
          ],
        },
      ],
    },
  ],
  [
    'what stands before its address',
    { gaps: ['path-dynamic'] },
    { server: '/shop' },
    { gaps: [], servers: [{ url: '/shop' }] },
  ],
  [
    'that something else is answered',
    { responses: [{ statusCode: '200', description: '' }] },
    { responseSchemas: { 200: null, 302: { not: {} } } },
    { responses: [{ statusCode: '302', description: 'Response' }] },
  ],
])('a proposal says %s', (_, before, resolution, after) => {
  // The first row shows how the defaults work: the answer gets the one type that it lacked, so
  // `response-schema-unknown` goes, while `query-unknown` stays because the proposal has no word
  // on the query. A row with gaps of its own replaces both.
  const operation = scanned({ gaps: ['query-unknown', 'response-schema-unknown'], ...before })
  // `size` is open on purpose of many rows: a proposal that fills it can't do so behind a
  // reference, so the result has the fields of Pet written out, with `name` still required. Toy is
  // not defined here, and a field that refers to it ends up as `{}`, while a reference to Pet is
  // kept.
  const Pet = { type: 'object', properties: { name: text, size: {} }, required: ['name'] }
  // A proposal knows headers and not the names of schemes. One that asks for the header `X-Shop`
  // has to find this scheme and use its key, `shop`, although it says nothing of the description.
  const shop = { type: 'apiKey', in: 'header', name: 'X-Shop', description: 'Each shop has one' }
  // Has no description, so a proposal with "JWT <token>" fits it and adds one. A second scheme for
  // the same header with another prefix is a different one and gets a key of its own, `apiKey`.
  const token = { type: 'apiKey', in: 'header', name: 'Authorization' }
  const schemes = { shop, token }
  // The proposals are confident unless a row says otherwise, and the operation takes that over
  // from its own `medium`. Where something is listed as `unproven`, the result is `medium` all the
  // same and the gaps for it are opened: `path` gives `path-dynamic`, and `signIn` gives
  // `auth-unknown`.
  const proposed = applyResolution(operation, { confidence: 'high', ...resolution }, { Pet }, schemes)
  // Objects may have more members than a row names, but lists have to be equally long and in the
  // same order. That is why an empty object stands for an answer that is merely expected to be
  // there, and why a parameter or an alternative too many is noticed.
  expect(proposed).toMatchObject(after)
  // A partial match does not see what should have gone, so this looks through the whole result. By
  // agreement among the rows, a field called `old` is one that the proposal takes out, in
  // `properties` as well as in `required`, and `not` is a word of proposals that must not get into
  // an operation. A new row can't use either name for something that stays.
  expect(JSON.stringify(proposed)).not.toMatch(/"(?:old|not)"/)
})

// Runs the steps in the order that they depend on: references are spelled out before the proposal,
// since it can't change what stands behind one, and put back after it, before a document is built
// and merged.
test('a proposal changes what it speaks of, and neither references nor words beside responses nor other content', () => {
  const shared = { $ref: '#/components/responses/Missing' }
  const csv = { schema: { ...text, description: 'One line each' } }
  // Nearly everything here is to survive: references for both parameters, the body and an answer,
  // a second media type with words of its own, an answer without content, and an extension that
  // stands among the answers without being one.
  const operation = {
    parameters: [{ $ref: '#/components/parameters/Search' }, { $ref: '#/components/parameters/Page' }],
    requestBody: { $ref: '#/components/requestBodies/Pet' },
    responses: {
      200: { description: 'All', content: { ...json({}), 'text/csv': csv } },
      204: { description: 'None' },
      404: shared,
      'x-cached': 'for an hour',
    },
  } as unknown as Operation
  // Both parameters are equally open at first, so the difference between them at the end comes
  // from the proposal alone, which speaks only of `search`.
  const [search, page] = ['search', 'page'].map((name) => ({ name, in: 'query', schema: {} }))
  const components = {
    parameters: { Search: { ...search, description: 'By name' }, Page: page },
    requestBodies: { Pet: { content: json(text) } },
    responses: { Missing: { description: 'No such pet' } },
  }
  const base = { paths: { '/pets': { get: operation } }, components } as OpenApiDocument
  const before = toScanOperation(scanned({ gaps: ['response-unknown'] }), operation, base)
  const project = { operations: [before], unresolved: [], ...definedIn(base) }
  // `whole` has the contents in place of the references, so the proposal finds `search` by its
  // name. `asReferences` is its counterpart and belongs to this one operation: what still is as it
  // was becomes a reference again.
  const { whole, asReferences } = spelledOut(before, project)
  const pets = { type: 'array', items: text }
  const querySchema = { properties: { search: text } }
  // Speaks of one parameter and one answer. The other parameter, the body, the 204 and the 404 are
  // not mentioned, and not being mentioned must not be read as being gone.
  const proposed = applyResolution(whole, { querySchema, responseSchemas: { 200: pets }, confidence: 'high' })
  const after = asReferences(proposed!)
  const reviewed = buildDocument({ ...project, operations: [after] })
  // Set at the top of each schema that was proposed, on the list but not on its items, to tell it
  // from what the code or a person says.
  const inferred = { 'x-ai-inferred': true }
  // `Search` is written out now, with its description, because its type is no longer that of the
  // shared component; `Page` has not changed and stays a reference. In the answer 200 only the
  // JSON schema is replaced, and the CSV beside it keeps its words. The rest comes from the
  // operation at the start, so an exact comparison finds anything lost or added on the way.
  expect(mergeReviewedOperations(base, reviewed, [before], [after]).paths!['/pets']!.get).toEqual({
    ...operation,
    parameters: [
      { ...components.parameters.Search, schema: { ...text, ...inferred } },
      operation.parameters![1],
    ],
    responses: {
      ...operation.responses,
      200: { description: 'All', content: { ...json({ ...pets, ...inferred }), 'text/csv': csv } },
    },
  })
})
