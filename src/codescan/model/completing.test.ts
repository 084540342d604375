/*
 * Tests the steps around a repeated scan: naming its document, comparing it with the last one,
 * carrying over what a person has confirmed, and checking an edited proposal. The fixtures for the
 * review marks describe a single operation, GET /pets, as the scan reports it and as documents
 * hold it.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { changedEntries } from './changed-entries'
import { compareSidecars, unchangedRoutes } from './compare-sidecars'
import { readDiscoveredRoutes } from './discovered-routes'
import { checkEditedProposal, proposalDraftText } from './proposal-draft'
import type { ScanOperation, SidecarRoute } from './records'
import { markOf, mergeScanReview, reviewMark, type ScanReviewMark } from './scan-marks'
import { scannedDocumentName } from './scanned-document-name'

// "Scanned API" is what buildDocument calls a project without a title, so here the last folder
// names the file instead. A title with no usable letters still has to give a name.
test.each([
  ['@shop/pet  store', '/code', 'pet-store.yaml'],
  ['Scanned API', '/code/pets/', 'pets.yaml'],
  ['Scanned API', 'C:\\code\\pets\\', 'pets.yaml'],
  [undefined, '/', 'api-project.yaml'],
  ['宠物', '/code', 'scanned-api.yaml'],
])('a project called %s in %s becomes %s', (title, root, name) => {
  expect(scannedDocumentName(title, root)).toBe(name)
})

test('two scans differ in what came, changed and went', () => {
  const route = (key: string, fingerprint = '1'): SidecarRoute => ({
    key,
    fingerprint,
    method: 'GET',
    path: key,
  })
  const before = { routes: [route('/a'), route('/b'), route('/c')] }
  const now = { routes: [route('/a'), route('/b', '2'), route('/d'), route('/e')] }
  // Of the four routes now, /a and /b were known, which leaves 4 - 2 = 2 added. Only /b has
  // another fingerprint.
  expect(compareSidecars(before, now)).toEqual({ added: 2, changed: 1, removed: [route('/c')] })
  expect(compareSidecars(null, now)).toEqual({ added: 0, changed: 0, removed: [] })
})

test('code that only moved has not changed', () => {
  const route = (path: string, fingerprint: string) => ({
    key: `GET ${path}`,
    fingerprint,
    method: 'GET',
    path,
  })
  const before = { routes: [route('/a', '1'), route('/b', '2'), route('/c', '3')] }
  // Fingerprint 3 belonged to /c, which is gone, so /v2/c counts as moved. /b has it too but is
  // compared with its own former 2. /d shares 1 with /a, which is still there, so it is new.
  const now = { routes: [route('/a', '1'), route('/b', '3'), route('/v2/c', '3'), route('/d', '1')] }
  expect([...unchangedRoutes(before, now)]).toEqual(['GET /a', 'GET /v2/c'])
})

test('a scan in progress may tell of anything; only routes are taken', () => {
  const routes = [{ method: 'GET', path: '/a' }, { method: 'GET' }, null]
  expect(readDiscoveredRoutes(JSON.stringify({ routes }))).toEqual([routes[0]])
  // Missing detail, text that is not JSON, routes that are no list, and a list at the top all give
  // no routes instead of an error.
  for (const odd of [undefined, 'soon', '{"routes":2}', '[]']) expect(readDiscoveredRoutes(odd)).toEqual([])
})

const scanned = (gaps: string[]): ScanOperation => ({
  method: 'GET',
  path: '/pets',
  parameters: [],
  responses: [],
  confidence: 'high',
  gaps,
  origin: { file: 'app.js', line: 3 },
})
const documentOf = (operation: Operation): OpenApiDocument => ({ paths: { '/pets': { get: operation } } })
const confirmed: ScanReviewMark = { gaps: ['auth-unknown'], status: 'complete', confirmedAt: 'then' }
const plain: Operation = { responses: { 200: { description: 'All' } } }
/**
 * The earlier document, in which a person has confirmed the one gap of the operation.
 */
const old = documentOf({ ...plain, [reviewMark]: confirmed })

// Each row gives the gaps of the new scan, the operation it now describes, whether the code counts
// as unchanged, and the mark expected. With unchanged code the confirmed mark stays as it was,
// even if the gaps differ. Otherwise open gaps ask for a new review, each listed once, and no gaps
// give "no-gaps".
test.each<[string, string[], Operation, boolean, Partial<ScanReviewMark>]>([
  ['the code says the same', ['auth-unknown'], plain, true, { ...confirmed }],
  [
    'the code answers otherwise now',
    ['auth-unknown'],
    { responses: { 204: { description: 'None' } } },
    false,
    { status: 'needs-review', confirmedAt: undefined },
  ],
  [
    'anybody may call it now',
    ['auth-unknown'],
    { ...plain, security: [] },
    false,
    { status: 'needs-review', confirmedAt: undefined },
  ],
  [
    'the code leaves more open',
    ['response-unknown', 'auth-unknown', 'response-unknown'],
    plain,
    false,
    { gaps: ['auth-unknown', 'response-unknown'], status: 'needs-review' },
  ],
  ['the code left more open then as well', ['auth-unknown', 'body-unknown'], plain, true, { ...confirmed }],
  ['only a model has left it open, and the code says the same', [], plain, true, { ...confirmed }],
  ['nothing is open any more', [], plain, false, { gaps: [], status: 'no-gaps' }],
])('what a person has confirmed, when %s', (_, gaps, operation, isUnchanged, expected) => {
  const unchanged = new Set(isUnchanged ? ['GET /pets'] : [])
  const merged = mergeScanReview(documentOf(operation), [scanned(gaps)], { document: old, unchanged })
  const mark = markOf(merged.paths!['/pets']!.get)
  // The confirmed mark has no source, so this must come from the origin of the new scan.
  expect(mark).toMatchObject({ source: { file: 'app.js', line: 3 } })
  // toMatchObject wants an expected member to exist even when its value is undefined. Laying
  // confirmedAt under the mark lets a mark without that member match.
  expect({ ...confirmed, confirmedAt: undefined, ...mark }).toMatchObject(expected)
})

test('an edited proposal keeps what the model said of it, and is refused when it proposes nothing', () => {
  const resolution = { bodySchema: { type: 'string' }, confidence: 'low', rationale: 'Line 3' } as const
  expect(checkEditedProposal(proposalDraftText(resolution), resolution)).toEqual(resolution)
  const edited = '{"querySchema":{"type":"object"},"confidence":"high"}'
  // The edit says "high", yet the model's own "low" and its rationale stay: a person changes the
  // schemas, not what the model said of them.
  expect(checkEditedProposal(edited, resolution)).toMatchObject({ confidence: 'low', rationale: 'Line 3' })
  // A string given to toThrow needs to be only part of the message. A rationale alone proposes
  // nothing, so the last draft is refused although it is a valid object.
  for (const [draft, problem] of [
    ['{', 'Invalid JSON'],
    ['[]', 'must be a JSON object'],
    ['{"rationale":"x"}', 'at least one schema'],
  ] as const) {
    expect(() => checkEditedProposal(draft, resolution)).toThrow(problem)
  }
})

test('lists the operations and schemas in which two documents differ', () => {
  const before = { ...documentOf(plain), components: { schemas: { Pet: { type: 'object' } } } }
  const after = { ...documentOf(plain), components: { schemas: { Pet: { type: 'object' }, Tag: true } } }
  expect(changedEntries(before, before)).toEqual([])
  // toEqual ignores undefined members, so the entry may carry an undefined before. Pet is equal in
  // both and is not listed.
  expect(changedEntries(before, after)).toEqual([{ key: '#/components/schemas/Tag', after: true }])
  // The components stay the same here, which leaves the removed operation as the one difference.
  expect(changedEntries(before, { ...before, paths: {} }).map(({ key }) => key)).toEqual(['GET /pets'])
})
