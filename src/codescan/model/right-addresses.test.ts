/*
 * These tests follow what a review finds out about an operation's address, or about whether it can
 * be called at all, through to the document and later scans. A made-up scan gets its findings
 * through `applyResolution`, one operation at a time; `atRightAddresses` or `withoutUnserved` then
 * carries them into project, document and reviews together. For a second scan, `mergeScanReview`
 * first leaves its marks in the document, since `asCorrectedIn` and `withCorrected` go by that
 * document to bring the new scan and the older baseline to the corrected addresses before
 * `mergeScan`.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { applyResolution } from './apply-resolution'
import { buildDocument } from './build-document'
import { inDocument } from './in-document'
import { mergeScan } from './merge-scan'
import type { GapReview, ScanOperation, ScanProject, ScanResult } from './records'
import { asCorrectedIn, atRightAddresses, withCorrected } from './right-addresses'
import { markOf, mergeScanReview } from './scan-marks'
import { sidecarOf } from './scan-result'
import { withoutUnserved } from './unserved-operations'

/**
 * Only `{id}` gets a parameter by itself; a path with another variable has to bring its own list
 * in `more`, which is spread last and so replaces any default.
 */
const operation = (path: string, more: Partial<ScanOperation> = {}): ScanOperation => ({
  method: 'GET',
  path,
  parameters: path.includes('{id}') ? [{ name: 'id', in: 'path', required: true, schema: {} }] : [],
  responses: [{ statusCode: '200', description: 'OK' }],
  gaps: ['path-dynamic'],
  confidence: 'low',
  ...more,
})

/**
 * Reviews take their id from the path alone, so GET and POST of one path share an id here.
 */
function resultOf(operations: ScanOperation[]): ScanResult {
  const project: ScanProject = { operations, components: [], unresolved: [] }
  const document = buildDocument(project)
  return {
    project,
    document,
    documentValid: true,
    report: { filesScanned: 1, frameworks: [], routesConfirmed: 0, routesPartial: 0, gaps: [] },
    sidecar: sidecarOf(project, document),
    gapReviews: operations.map(({ method, path }) => ({ id: path, method, path }) as GapReview),
  }
}

const pathsOf = ({ paths = {} }: OpenApiDocument) => Object.keys(paths)

test('an operation goes to the address that a review has found, and a later scan finds it there', () => {
  // Every call builds new objects, so a later scan shares nothing with the first. The third
  // operation already stands where the second one will want to go.
  const scan = (description = 'OK') =>
    resultOf([
      operation('/pets/{id}', { responses: [{ statusCode: '200', description }] }),
      operation('/pets'),
      operation('/api/pets', { gaps: [] }),
    ])
  const found = scan()
  // `/pets/{id}` becomes `/api/pets/{petId}`: the variable is renamed on purpose, and the paths
  // expected below still have `{id}`.
  const address = (one: ScanOperation) => ({ address: `/api${one.path.replace('{id}', '{petId}')}` })
  const [pet, pets, known] = found.project.operations as [ScanOperation, ScanOperation, ScanOperation]
  const corrected = [pet, pets].map((one) => applyResolution(one, { confidence: 'high', ...address(one) })!)
  // Each operation is resolved alone, so the clash over `/api/pets` doesn't show yet and both gaps
  // are closed.
  expect(corrected.map(({ gaps }) => gaps)).toEqual([[], []])

  const project = { ...found.project, operations: [...corrected, known] }
  const moved = atRightAddresses({ ...found, project })
  // `/pets` stays, because GET `/api/pets` is taken, and its gap is open again below.
  expect(pathsOf(moved.document)).toEqual(['/api/pets/{id}', '/pets', '/api/pets'])
  expect(moved.gapReviews!.map(({ path }) => path)).toEqual(['/api/pets/{id}', '/pets', '/api/pets'])
  expect(
    moved.project.operations.map(({ gaps }) => gaps),
    'where another one stands',
  ).toEqual([[], ['path-dynamic'], []])

  const document = mergeScanReview(moved.document, moved.project.operations)
  const later = asCorrectedIn(document, scan('All is well'))
  // The baseline may already have the new addresses or still the old ones; both have to lead to
  // the same paths.
  for (const before of [moved.sidecar.document, found.document] as OpenApiDocument[]) {
    const merged = mergeScan(document, later.document, withCorrected(document, before))
    expect(pathsOf(merged.document)).toEqual(['/api/pets/{id}', '/pets', '/api/pets'])
    const { result, leftOut } = inDocument(later, merged, { document, unchanged: new Set() })
    expect(leftOut).toEqual([])
    const own = result.document.paths!['/api/pets/{id}']!.get as Operation
    expect(own.responses).toMatchObject({ 200: { description: 'All is well' } })
    // The old path stays on the moved operation, while its description comes from the later scan.
    expect(markOf(own)).toMatchObject({ foundAt: '/pets/{id}' })
  }
})

test('a variable that is a setting goes with the address that had it', () => {
  const variable = (name: string) => ({ name, in: 'path', required: true, schema: { type: 'string' } })
  const scan = () =>
    resultOf([operation('/{prefix}/pets/{id}', { parameters: ['prefix', 'id'].map(variable) })])
  const found = scan()
  const resolution = { confidence: 'high', address: '/pets/{id}' } as const
  const operations = found.project.operations.map((one) => applyResolution(one, resolution)!)
  const { document, project, sidecar } = atRightAddresses({
    ...found,
    project: { ...found.project, operations },
  })
  expect(document.paths!['/pets/{id}']!.get).toMatchObject({ parameters: [variable('id')] })
  expect(project.operations).toMatchObject([{ path: '/pets/{id}', parameters: [variable('id')], gaps: [] }])

  const reviewed = mergeScanReview(document, project.operations)
  const later = asCorrectedIn(reviewed, scan())
  const before = withCorrected(reviewed, sidecar.document as OpenApiDocument)
  // The whole document is compared: a scan that still finds `/{prefix}/pets/{id}` adds neither
  // that path nor its parameter again.
  expect(mergeScan(reviewed, later.document, before).document).toEqual(reviewed)
})

test('what nobody can call is taken out, and stays out', () => {
  const scan = () =>
    resultOf([operation('/pets'), { ...operation('/pets'), method: 'POST' }, operation('/topic')])
  const found = scan()
  const operations = found.project.operations.map((one, at) =>
    at === 0 ? one : applyResolution(one, { confidence: 'high', served: false })!,
  )
  const { document, project, sidecar, gapReviews } = withoutUnserved({
    ...found,
    project: { ...found.project, operations },
  })
  expect([pathsOf(document), Object.keys(document.paths!['/pets']!)]).toEqual([['/pets'], ['get']])
  expect([project.operations.length, gapReviews!.length]).toEqual([1, 1])
  // This scan is not corrected and brings POST `/pets` and `/topic` once more; the merge must not
  // put them back.
  expect(mergeScan(document, scan().document, sidecar.document as OpenApiDocument).document).toEqual(document)
  // `~1` is a slash in a JSON pointer, so this refers to GET `/topic`. One such reference keeps
  // the whole document as it was, POST `/pets` included, and the operation gets its gap back.
  const linked = { ...found.document, 'x-see': { $ref: '#/paths/~1topic/get' } }
  const kept = withoutUnserved({ ...found, document: linked, project: { ...found.project, operations } })
  expect(kept.document).toBe(linked)
  expect(kept.project.operations.at(-1)).toEqual(operation('/topic'))
  // The same holds where something names the operation by its `operationId` instead of a pointer.
  const named = { ...found.document.paths!['/topic'], get: { operationId: 'topic', responses: {} } }
  const next = { operationId: 'topic' }
  const follows = {
    ...found.document,
    paths: { ...found.document.paths, '/topic': named },
    'x-links': { next },
  }
  const still = withoutUnserved({ ...found, document: follows, project: { ...found.project, operations } })
  expect(still.document).toBe(follows)
  // `unproven` outweighs `served: false`: the operation stays, and gets a gap that it did not
  // have.
  const doubted = applyResolution(operation('/topic', { gaps: [] }), {
    confidence: 'high',
    served: false,
    unproven: ['path'],
  })
  expect(doubted).toMatchObject({ gaps: ['path-dynamic'] })
  expect(doubted).not.toHaveProperty('served')
})

test('an address is confirmed as it stands, and none that can not be one is taken', () => {
  const adrift = operation('/home', { servers: [{ url: '{basePath}' }] })
  const said = (address: string, unproven: 'path'[] = []) =>
    applyResolution(adrift, { confidence: 'high', address, unproven })
  // Confirming the address also drops the server with the open `{basePath}`.
  expect(said('/home')).toEqual({ ...operation('/home'), gaps: [], confidence: 'high' })
  // `/home/{id}` is well formed, but names a variable that `/home` doesn't have.
  for (const odd of ['home', 'https://a.test/home', '//a.test/home', '/../home', '/home/{id}', '/a b', '/{a'])
    expect(said(odd), odd).toBeUndefined()
  // Beside another answer, a wrong address doesn't void the resolution: the path stays and its gap
  // opens.
  const elsewhere = { address: '/home/{id}', signIn: 'right' } as const
  expect(
    applyResolution(operation('/home', { gaps: [] }), { confidence: 'high', ...elsewhere }),
  ).toMatchObject({
    path: '/home',
    gaps: ['path-dynamic'],
  })
  expect(said('/api/home', ['path'])).toMatchObject({ gaps: ['path-dynamic'], path: '/home' })
})
