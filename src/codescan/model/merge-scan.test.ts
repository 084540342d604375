/*
 * Pins down the three-way merge of a scan: what the user's document says now, what the code says
 * now, and what the code said before. Comparing the last two with the first shows who changed a
 * thing, and the tests fix which side wins. They go from paths and operations through shared
 * parameters and schemas to the places where both sides changed the same thing, which come back in
 * `differences` under a key such as `GET /a`. The small builders at the head of each part keep the
 * documents alike except for what a test is about.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { mergeScan } from './merge-scan'
import { markOf, reviewMark } from './scan-marks'

/**
 * Title and version are fixed, so two documents differ just by their paths and schemas. Without
 * `schemas` there is no `components` member at all, which matters because whole documents are
 * compared.
 */
const documentOf = (paths: JsonObject, schemas?: JsonObject) =>
  ({
    openapi: '3.2.0',
    info: { title: 'Shop', version: '1' },
    paths,
    ...(schemas && { components: { schemas } }),
  }) as OpenApiDocument
const variable = (name: string, more: object = {}) => ({ name, in: 'path', required: true, ...more })
const search = { name: 'search', in: 'query' }
const get = (...parameters: object[]) => ({ get: { parameters } })
const a = { summary: 'a' }
const b = { summary: 'b' }
/**
 * The same `operationId` at two paths is how the cases below present one handler at another
 * address.
 */
const named = { operationId: 'list' }

// Three outcomes for a route at a new address are worth telling apart. Where a whole router moves,
// or a handler called `listCars` does, the operation goes along with its description and the old
// path is gone. Where just `list` turns up at `/b`, the operation at `/a` stays with what people
// wrote and gives up its `operationId`, so that no two share one. If the user has given that name
// to `/mine`, the newcomer at `/b` goes without.
test.each([
  // what the user has now, what the code says now, what it said before, what comes out
  ['a route that the code has lately', {}, { '/a': { get: a } }, {}, { '/a': { get: a } }],
  ['a route that the code has lost', { '/a': { get: a } }, {}, { '/a': { get: a } }, { '/a': { get: a } }],
  ['a path that the user took out', {}, { '/a': { get: a } }, { '/a': { get: a } }, {}],
  [
    'an operation that the user took out',
    { '/a': { get: a } },
    { '/a': { get: a, post: a } },
    { '/a': { get: a, post: a } },
    { '/a': { get: a } },
  ],
  [
    'a change in the code',
    { '/a': { get: a } },
    { '/a': { get: b } },
    { '/a': { get: a } },
    { '/a': { get: b } },
  ],
  [
    'a change by hand',
    { '/a': { get: b } },
    { '/a': { get: a } },
    { '/a': { get: a } },
    { '/a': { get: b } },
  ],
  [
    'what the code drops, but for what somebody has changed',
    { '/a': { get: { ...a, description: 'Mine', deprecated: true } } },
    { '/a': { get: b } },
    { '/a': { get: { ...a, description: 'Old', deprecated: true } } },
    { '/a': { get: { ...b, description: 'Mine' } } },
  ],
  [
    'a variable renamed in the code, described by hand',
    { '/a/{id}': get(variable('id', { description: 'Whose' })) },
    { '/a/{key}': get(variable('key'), search) },
    { '/a/{id}': get(variable('id')) },
    { '/a/{key}': get(variable('key', { description: 'Whose' }), search) },
  ],
  [
    'a variable renamed by hand',
    { '/a/{userId}/{n}': get(variable('userId'), variable('n')) },
    { '/a/{id}/{n}': get(variable('id'), variable('n'), search) },
    { '/a/{id}/{n}': get(variable('id'), variable('n')) },
    { '/a/{userId}/{n}': get(variable('userId'), variable('n'), search) },
  ],
  [
    'a route that has moved in the code',
    { '/a': { get: named } },
    { '/b': { get: named } },
    { '/a': { get: named } },
    { '/a': { get: {} }, '/b': { get: named } },
  ],
  [
    'a router that has moved with all its routes, of which one also says more',
    {
      '/a': { get: { ...a, description: 'Mine' } },
      '/a/{id}': get(variable('id', { description: 'Whose' })),
    },
    { '/{shop}/a': { get: a }, '/{shop}/a/{id}': get(variable('shop'), variable('id'), search) },
    { '/a': { get: a }, '/a/{id}': get(variable('id')) },
    {
      '/{shop}/a': { get: { ...a, description: 'Mine' } },
      '/{shop}/a/{id}': get(variable('id', { description: 'Whose' }), variable('shop'), search),
    },
  ],
  [
    'a router with another name, by which its routes are tagged',
    {
      '/guests': { get: { tags: ['guests'], description: 'Mine' }, post: { tags: ['guests'], ...a } },
      '/guests/{id}/bills': { get: { tags: ['guests'], ...b, description: 'Mine' } },
    },
    {
      '/people': { get: { tags: ['people'] }, post: { tags: ['people'], ...a } },
      '/people/{id}/bills': { get: { tags: ['people'], ...b } },
    },
    {
      '/guests': { get: { tags: ['guests'] }, post: { tags: ['guests'], ...a } },
      '/guests/{id}/bills': { get: { tags: ['guests'], ...b } },
    },
    {
      '/people': { get: { tags: ['people'], description: 'Mine' }, post: { tags: ['people'], ...a } },
      '/people/{id}/bills': { get: { tags: ['people'], ...b, description: 'Mine' } },
    },
  ],
  [
    'a router that has moved, with variables renamed by hand',
    { '/a/{userId}': get(variable('userId', { description: 'Whose' })), '/a/{userId}/b': { get: b } },
    { '/c/{id}': get(variable('id'), search), '/c/{id}/b': { get: b } },
    { '/a/{id}': get(variable('id')), '/a/{id}/b': { get: b } },
    {
      '/c/{userId}': get(variable('userId', { description: 'Whose' }), search),
      '/c/{userId}/b': { get: b },
    },
  ],
  [
    'a route like one that another router has lately',
    {
      '/guests': { get: a },
      '/guests/{id}/bills': { get: { tags: ['guests'], ...b, description: 'Mine' } },
    },
    { '/guests': { get: a }, '/people/{id}/bills': { get: { tags: ['people'], ...b } } },
    { '/guests': { get: a }, '/guests/{id}/bills': { get: { tags: ['guests'], ...b } } },
    {
      '/guests': { get: a },
      '/guests/{id}/bills': { get: { tags: ['guests'], ...b, description: 'Mine' } },
      '/people/{id}/bills': { get: { tags: ['people'], ...b } },
    },
  ],
  [
    'a route that only its handler tells',
    { '/a/{id}': { get: { operationId: 'listCars', description: 'Mine' }, put: a } },
    { '/b': { get: { operationId: 'listCars', tags: ['new'] } }, '/a/{id}': { put: a } },
    { '/a/{id}': { get: { operationId: 'listCars' }, put: a } },
    { '/b': { get: { operationId: 'listCars', description: 'Mine', tags: ['new'] } }, '/a/{id}': { put: a } },
  ],
  [
    'a route that somebody took out before it moved in the code',
    {},
    { '/b/a': { get: named } },
    { '/a': { get: named } },
    {},
  ],
  [
    'another list, made where one was taken out',
    { '/a': { get: { ...named, description: 'Mine' } } },
    { '/b': { get: named } },
    { '/a': { get: named } },
    { '/a': { get: { description: 'Mine' } }, '/b': { get: named } },
  ],
  [
    'a name that the user has given to another operation',
    { '/a': { get: a }, '/mine': { get: named } },
    { '/a': { get: a }, '/b': { get: named } },
    { '/a': { get: a } },
    { '/a': { get: a }, '/mine': { get: named }, '/b': { get: {} } },
  ],
  [
    'two paths that only a variable tells apart',
    { '/a/{id}': { get: a }, '/a/{name}': { get: b } },
    { '/a/{id}': { get: a }, '/a/{name}': { get: b } },
    { '/a/{id}': { get: a } },
    { '/a/{id}': { get: a }, '/a/{name}': { get: b } },
  ],
])('%s', (_, ours, theirs, before, merged) => {
  // The order of the arguments is ours, theirs, before. Swapping the last two would turn additions
  // of the code into removals.
  const { document } = mergeScan(documentOf(ours), documentOf(theirs), documentOf(before))
  // The whole document is compared, so an empty path item left behind by a move would fail here.
  expect(document).toEqual(documentOf(merged))
})

test('who has confirmed an operation has confirmed its address, too', () => {
  const mark = { gaps: [], status: 'complete', confirmedAt: 'then' }
  const ours = documentOf({ '/a': { get: { ...named, [reviewMark]: mark } } })
  const code = { get: { operationId: 'list' } }
  // The code says the same operation before and now, and the address alone may differ, so whatever
  // happens to the mark comes from the move.
  const markAt = (path: string) =>
    markOf(
      mergeScan(ours, documentOf({ [path]: code }), documentOf({ '/a': code })).document.paths![path]!.get,
    )
  expect(markAt('/a')).toEqual(mark)
  // The operation is found again under the new prefix, but `status` and `confirmedAt` are gone:
  // the confirmation was given for `/a`, not for `/shop/a`.
  expect(markAt('/shop/a')).toEqual({ gaps: [] })
})

test('a shared parameter stays a reference, unless its path has got another name', () => {
  const shared = { parameters: { Id: variable('id', { description: 'Whose' }), Search: search } }
  const [id, searched] = ['Id', 'Search'].map((name) => ({ $ref: `#/components/parameters/${name}` }))
  const page = { name: 'page', in: 'query' }
  // The user's document refers to shared parameters where the code spells them out, so the merge
  // has to look through the references to see that they are the same.
  const ours = { ...documentOf({ '/a/{id}': get(id!, searched!) }), components: shared } as OpenApiDocument
  const before = documentOf({ '/a/{id}': get(variable('id'), search) })
  const pathsAfter = (paths: JsonObject) => mergeScan(ours, documentOf(paths), before).document.paths
  // Both references stand, and the parameter that is new in the code is appended in full.
  expect(pathsAfter({ '/a/{id}': get(variable('id'), search, page) })).toEqual({
    '/a/{id}': get(id!, searched!, page),
  })
  // The shared `Id` is called `id`, which no longer fits `{key}`. The parameter is therefore
  // written out under its new name, with the description taken from the shared one; `Search` is
  // unaffected and stays a reference.
  expect(pathsAfter({ '/a/{key}': get(variable('key'), search) })).toEqual({
    '/a/{key}': get(variable('key', { description: 'Whose' }), searched!),
  })
})

test('a schema that the user took out comes back with a new operation that needs it', () => {
  const to = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  // `Pet` leads on to `Owner`, while nothing refers to `Other`.
  const all = { Pet: { properties: { owner: to('Owner') } }, Owner: {}, Other: {} }
  const added = { '/pets': { get: { responses: { 200: { schema: to('Pet') } } } } }
  // All three schemas were in the code before and are missing from the user's document, so they
  // count as taken out. The new operation needs `Pet`, and through it `Owner`; both return, or the
  // references would lead nowhere. `Other` stays out.
  expect(
    mergeScan(documentOf({}, {}), documentOf(added, all), documentOf({}, all)).document.components,
  ).toEqual({
    schemas: { Pet: all.Pet, Owner: {} },
  })
})

test('of schemas, too, what the user took out stays out and what the code adds comes in', () => {
  // `B` was known before and is missing from ours, so the user removed it. `C` was not known
  // before, so it is new in the code.
  const [ours, theirs, before] = [{ A: {} }, { A: {}, B: {}, C: {} }, { A: {}, B: {} }]
  expect(mergeScan(documentOf({}, ours), documentOf({}, theirs), documentOf({}, before)).document).toEqual(
    documentOf({}, { A: {}, C: {} }),
  )
})

const json = (schema: object) => ({ description: 'OK', content: { 'application/json': { schema } } })
const replies = (schema: object, more: object = {}) => ({
  '/a': { get: { ...more, responses: { 200: json(schema) } } },
})
const number = { type: 'integer' }
const list = { type: 'array', items: number }
/**
 * The code's earlier answer in most of the cases below; `wider` is the same object after the code
 * has added `age`, and `described` is it with a word added by hand.
 */
const pet = { type: 'object', properties: { id: number }, required: ['id'] }
const wider = { type: 'object', properties: { id: number, age: number }, required: ['id', 'age'] }
const described = { ...pet, properties: { id: { ...number, description: 'Mine' } } }
const reference = { $ref: '#/components/schemas/Pet' }
/**
 * How a place is named: the status, then the media type in brackets. A property follows after a
 * dot, as in `responses.200 (application/json).id`.
 */
const answer = 'responses.200 (application/json)'

// Where the two sides have different kinds of schema, such as an array against an object, mixing
// them would give a schema that neither side means, so the user's stays whole and the place is
// named. Where the kinds agree, members merge one by one: `age` comes in, the description stays,
// and a conflict over `id` touches that property alone. A changed type by hand is no difference as
// long as the code still says what it said before, as in the last row.
test.each([
  // what the user has now, what the code says now, what it said before, what comes out, where the two differ
  ['an array by hand, an object in the code', list, wider, pet, list, [answer]],
  ['a reference by hand, an object in the code', reference, wider, pet, reference, [answer]],
  ['an object by hand, a reference in the code', described, reference, pet, described, [answer]],
  [
    'a word by hand, another property in the code',
    described,
    wider,
    pet,
    { ...wider, properties: { ...described.properties, age: number } },
    undefined,
  ],
  [
    'a word by hand, another type in the code',
    { ...number, description: 'How many' },
    { type: 'string' },
    number,
    { type: 'string', description: 'How many' },
    undefined,
  ],
  [
    'two types for one property',
    { ...pet, properties: { id: { type: 'string' } } },
    { ...wider, properties: { id: { type: 'boolean' }, age: number } },
    pet,
    { ...wider, properties: { id: { type: 'string' }, age: number } },
    [`${answer}.id`],
  ],
  ['a correction, of which the code knows nothing new', list, pet, pet, list, undefined],
])(
  'of %s, one side wins as a whole, and what the other says is named',
  (_, ours, theirs, before, merged, places) => {
    const { document, differences } = mergeScan(
      documentOf(replies(ours)),
      documentOf(replies(theirs)),
      documentOf(replies(before)),
    )
    expect(document.paths).toEqual(replies(merged))
    // An operation without differences has no entry, hence `undefined` and not an empty list.
    expect(differences['GET /a']).toEqual(places)
  },
)

test('a difference is told until somebody has looked into it, and one of a shared schema where that is used', () => {
  const marked = replies(list, { 'x-korrindal-scan-review': { differences: [answer] } })
  // The code says the same as before, so this merge finds nothing new; the difference comes from
  // the mark that an earlier merge left on the operation.
  const again = mergeScan(documentOf(marked), documentOf(replies(pet)), documentOf(replies(pet)))
  expect(again.differences).toEqual({ 'GET /a': [answer] })

  // One that the code has no more, too.
  const gone = mergeScan(
    documentOf(marked),
    documentOf({ '/a': { get: {} } }),
    documentOf({ '/a': { get: {} } }),
  )
  expect(gone.differences).toEqual({ 'GET /a': [answer] })

  // `/b` does not use the schema, which shows that the difference goes to the operations that
  // refer to it and not to all of them.
  const paths = { ...replies(reference), '/b': { get: {} } }
  const [ours, theirs, before] = [list, wider, pet].map((Pet) => documentOf(paths, { Pet }))
  // The conflict lies within the shared schema, so the place is the schema's name and not the
  // response.
  expect(mergeScan(ours!, theirs!, before!).differences).toEqual({ 'GET /a': ['Pet'] })

  // Also of one that the user has put something else in the place of.
  const instead = documentOf(replies(list), { Pet: pet })
  // The user's `Pet` is as the code had it, but the response no longer refers to it. The code
  // changed what its own reference leads to, so the response is the place where the two now
  // disagree.
  expect(mergeScan(instead, theirs!, before!).differences).toEqual({ 'GET /a': [answer] })
})

test('what was taken out by hand stays out, and is named once the code has changed it', () => {
  const ours = documentOf({ '/a': { get: { responses: { 204: { description: 'Done' } } } } })
  // The user replaced 200 with 204, and the code then widened the answer for 200. The removal
  // holds, but the change is reported.
  const { document, differences } = mergeScan(ours, documentOf(replies(wider)), documentOf(replies(pet)))
  expect(document.paths).toEqual(ours.paths)
  // The whole response is missing, so its name has no media type.
  expect(differences).toEqual({ 'GET /a': ['responses.200'] })
})

test('a schema keeps the name that the document has for it, and gets what the code adds to it under another', () => {
  const to = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const owner = { type: 'object', properties: { name: { type: 'string' } } }
  // Builds a response that refers to one schema, whose `owner` refers to a second, so that
  // renaming has to reach a reference inside a schema too.
  const codeWith = (name: string, of: string, animal: object) =>
    documentOf(replies(to(name)), {
      [name]: { ...animal, properties: { ...Object(animal).properties, owner: to(of) } },
      [of]: owner,
    })
  const before = codeWith('Pet', 'Owner', pet)
  const after = codeWith('Animal', 'Keeper', wider)
  // The user's names and description together with the code's `age`: the result of a rename and an
  // addition in the same scan.
  const merged = codeWith('Pet', 'Owner', {
    ...wider,
    properties: { id: described.properties.id, age: number },
  })
  const ours = codeWith('Pet', 'Owner', described)
  // The second time the code has said so before.
  for (const base of [before, codeWith('Animal', 'Keeper', pet)]) {
    // With the second base the code has not just renamed the schemas, as the base already says
    // `Animal` and `Keeper`. The document's `Pet` must be matched to `Animal` all the same, or a
    // second scan would add the schemas again.
    const { document, differences } = mergeScan(ours, after, base)
    // Names that differ are not reported as a difference.
    expect([document, differences]).toEqual([merged, {}])
  }
  // A name that somebody has given by hand holds as well.
  const byHand = codeWith('Beast', 'Owner', described)
  // `Beast` is a name that the code has at no time used, so the match cannot come from comparing
  // names.
  expect(Object.keys(mergeScan(byHand, after, before).document.components!.schemas!)).toEqual([
    'Beast',
    'Owner',
  ])
  // What only stands at the same place is something else.
  const other = documentOf(replies(to('Invoice')), { Invoice: { properties: { total: number } } })
  // `Invoice` is what the same response now refers to, but it shares no property with `Pet`. It
  // comes in as a schema of its own, after the two that stay.
  expect(Object.keys(mergeScan(ours, other, before).document.components!.schemas!)).toEqual([
    'Pet',
    'Owner',
    'Invoice',
  ])
})
