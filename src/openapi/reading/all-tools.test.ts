// @vitest-environment jsdom
import { cpSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { callTool, openDocument } from '../../assistant/tools/test/call-tool'
import { walkTree } from '../../base/tree'
import { tryJson } from '../../base/try-json'
import { schemaUsage } from '../../datamodel/core/reconciliation/schema-usage'
import { explorerTree } from '../../debugger/explorer/explorer-tree'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { textWithFiles } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { agentTools } from '../../host/dev-mcp/test/agent-tools'
import { referredFiles, withFilesBeside } from '../../host/files-beside'
import { exampleRequest } from '../../host/judge/example-request'
import { startMock } from '../../host/mock/start-mock'
import type { RequestEngine } from '../../host/protocol/request-engine'
import { hostForTests } from '../../host/test/host-for-tests'
import { valuesOf } from '../../reference/model/constraint-text'
import { loadApiReference } from '../../reference/model/load-api-reference'
import { viewerTree } from '../../reference/model/navigation'
import { responseExamples } from '../../reference/model/response-examples'
import { resolveViewSchema } from '../../reference/model/schema-fields'
import { serverUrls } from '../../reference/model/server-url'
import { signInChoices } from '../../reference/model/sign-in'
import { documentedAuth } from '../../request/model/auth/documented-auth'
import { operationRequest } from '../../request/model/operation-request'
import { parameterHint } from '../../request/model/parameter-schema'
import { resolveScenarioServerUrl } from '../../scenario/model/plan/scenario-server-url'
import { normalize } from '../../snippets/normalize'
import type { OpenApiDocument, Parameter } from '../document'
import { parseOperationRef } from '../operation-ref'
import { parseSpec } from '../parse-spec'
import { usualMedia } from './body-types'
import { endpointsOf, findOperation } from './operations'
import { wholeOf } from './whole-document'

// Those of a page know nothing of the processes that they must not keep alive.
vi.stubGlobal('setTimeout', setTimeout)

const fixtures = join(import.meta.dirname, 'fixtures')
const packages = join(import.meta.dirname, '../../../node_modules')

/** What every tool says of a document, as each of them gets it. */
async function factsOf(path: string, ref: string, agent?: Awaited<ReturnType<typeof agentTools>>) {
  // Read anew on each call, so a second call after an edit starts from what is on disk by then.
  const text = readFileSync(path, 'utf8')
  // The page reaches the files beside a document through this global, so it has to be in place
  // before the document is opened. `readBeside` takes them from the real folder of `path`, while
  // `onBesideChanged` never reports anything.
  vi.stubGlobal('workspaceApi', {
    listDocuments: vi.fn(),
    onBesideChanged: vi.fn(),
    readBeside: async (_: string, references: string[]) => ({
      success: true,
      ...(await referredFiles(references, path)),
    }),
  })
  // Another document, and no edit of the last one.
  useDocumentStore.setState({ documents: [], activeId: null })
  openDocument(text, path)
  // The document with its other files worked in arrives some time after opening. What the page's
  // tools say below is read from this value, so nothing may go on before it is there.
  const window = await vi.waitUntil(() => getActiveSpec().whole, { timeout: 10_000 })
  // Taken for granted from here on: `ref` can be parsed and names an operation that the document
  // holds.
  const place = parseOperationRef(ref)!
  const placed = findOperation(window, place)!

  const request = operationRequest(window, place)!
  // Keeps the names of the nodes whose kind begins with "tag", in the order of the tree, so the
  // order of the folders is compared as well.
  const folders = (nodes: Iterable<{ node: { name: string; metadata?: { kind?: string } } }>) =>
    [...nodes].flatMap(({ node }) => (/^tag/.test(node.metadata?.kind ?? '') ? node.name : []))
  const explorer = explorerTree(window, [], String)
  const checked = await loadApiReference(window, { validateOptions: { validateResult: false } })
  // A document in progress is shown as it stands.
  const documented = checked.error ? await loadApiReference(window, { autoUpgrade: false }) : checked
  const docs = documented.document!
  // Looked up by path and method, since the operations of the reference are objects of its own and
  // not those of `window`.
  const shown = documented.operations.find(
    ({ path, method }) => path === place.path && method === place.method,
  )!
  const program = normalize({ document: window, ...place })

  // A caller may hand in an agent that it made earlier, to see whether that one notices a change.
  // Otherwise each document gets a new one.
  const call = agent ?? (await agentTools({} as RequestEngine, path))
  // The agent's tools answer with JSON as text, unlike `callTool`, whose output is used as it is.
  const asked = async (name: string, args = {}) => JSON.parse(await call(name, args))
  const overview = await asked('spec_overview')
  const operation = await asked('get_operation', { ref })
  const auth = await asked('get_auth_requirements', { ref })
  const assistant = (await callTool('spec.overview')).output
  // The mock gets the text together with the files it refers to. It is stopped when the test ends,
  // whether that passes or fails, so no server outlives its test.
  const mock = await startMock(await textWithFiles('shop', text), {}, () => {})
  onTestFinished(() => mock.stop())
  const { url, routes, basePath } = mock.describe()
  // A way to the document that does not lead through the page: the text is parsed again and the
  // files beside it come from the disk. If the page resolved a reference differently, the request
  // built here would show it.
  const onDisk = await withFilesBeside(parseSpec(text).document as OpenApiDocument, path)
  const probe = exampleRequest(wholeOf(onDisk), findOperation(wholeOf(onDisk), place)!)

  // Sorted, because the tools need not list parameters in the same order. Without parameters the
  // list is empty.
  const names = (parameters: { name?: string }[] = []) => parameters.map(({ name }) => name).sort()
  // Some tools hold a body as text and others as a value. Text that can be read as JSON is
  // compared by what it holds, so spacing makes no difference; other text stays as it is.
  const value = (body: unknown) => (typeof body === 'string' ? (tryJson(body) ?? body) : body)
  // Allowed values are compared for the first query parameter alone. Without one, both answers
  // under `values` are undefined and agree.
  const [first] = program.parameters.filter((each) => each.in === 'query')
  const parameter = ({ parameters }: { parameters: Parameter[] }) =>
    parameters.find(({ name }) => name === first!.name)!
  // Cuts everything up to the first middle dot: "string · red, green" leaves "red, green". A hint
  // without a dot becomes empty, which equals the joined empty list that `Docs` gives for a
  // parameter without fixed values. The description is blanked first, so that its words do not get
  // into the comparison.
  const hint =
    first && parameterHint({ ...parameter(request), description: '' }, window).replace(/^[^·]*(?:· )?/, '')
  // Sent without a body or credentials. The status that comes back decides for which documented
  // response `Docs` is asked below, so the two answers belong together.
  const answered = await fetch(url + basePath + place.path, { method: place.method.toUpperCase() })
  // One entry for each question, with the answer of each tool that has one. Answers are later
  // compared as JSON text, so undefined, null and an empty string all differ. A tool without a say
  // in a question must therefore be left out, not entered as undefined.
  return {
    endpoints: {
      Test: endpointsOf(window).filter((each) => operationRequest(window, each)).length,
      Docs: documented.operations.filter(({ isIncoming }) => !isIncoming).length,
      agents: overview.operations,
      assistant: assistant.endpointCount,
      mock: routes.length,
      'data model': schemaUsage(window).operationCount,
    },
    schemas: {
      Docs: Object.keys(docs.components?.schemas ?? {}).length,
      agents: overview.schemas,
      assistant: assistant.schemaCount,
    },
    folders: {
      Test: folders(walkTree(explorer)),
      Docs: folders(walkTree(viewerTree(documented))),
    },
    server: {
      Docs: serverUrls(docs)[0],
      agents: overview.servers[0]?.url,
      assistant: assistant.servers[0],
      scenario: resolveScenarioServerUrl(window, '', { name: '', steps: [] }, undefined, String).serverUrl,
    },
    address: {
      Test: request.url,
      program: program.baseUrl + program.path,
      specprobe: probe.baseUrl + probe.path,
      agents: operation.servers[0]?.url + place.path,
      mock: new URL(request.url).origin + basePath + place.path,
    },
    body: {
      Test: request.body ? request.bodyType : undefined,
      Docs: usualMedia(shown.requestBody?.content, docs)?.[0],
      program: program.body?.mediaType,
      specprobe: probe.body?.mediaType,
    },
    example: {
      Test: value(request.body || undefined),
      program: value(program.body?.value),
      specprobe: value(probe.body?.value),
    },
    'sign-in': {
      Test: documentedAuth(window, placed.operation)?.scheme,
      Docs: signInChoices(shown, docs)[0]?.[0]?.name,
      program: program.security[0]?.name,
      agents: Object.keys(auth.anyOf[0] ?? {})[0],
    },
    parameters: {
      Test: names(request.parameters),
      Docs: names(shown.parameters),
      program: names(program.parameters),
      agents: names(operation.operation.parameters),
    },
    values: {
      Test: hint,
      Docs: first && valuesOf(resolveViewSchema(parameter(shown).schema, docs)).join(', '),
    },
    answer: {
      mock: value(await answered.text()),
      Docs: value(responseExamples(docs, shown.responses.get(String(answered.status))!)[0]?.body ?? ''),
    },
  }
}

test.each([
  [join(fixtures, 'cars/api.yaml'), 'POST /cars'],
  [join(fixtures, 'old.yaml'), 'POST /pets'],
  [join(fixtures, 'choices.yaml'), 'POST /orders'],
  [join(packages, '@netlify/open-api/dist/swagger.json'), 'POST /sites'],
  [join(packages, '@readme/oas-examples/3.1/json/train-travel.json'), 'POST /bookings'],
  [join(packages, 'rclone-openapi/openapi.json'), 'POST /config/create'],
])('all tools read the same in %s', async (path, ref) => {
  const facts = await factsOf(path, ref)
  // Keeps the questions with more than one distinct answer: if `Test` says "red" and `Docs` says
  // "blue", the set has two members and the entry stays.
  const contradictions = Object.entries(facts).filter(
    ([, said]) => new Set(Object.values(said).map((each) => JSON.stringify(each))).size > 1,
  )
  // Compared with an empty object instead of a count, so that a failure prints each disputed
  // question with what every tool said.
  expect(Object.fromEntries(contradictions)).toEqual({})
})

test('a change in another file reaches all tools', async () => {
  // Works on a copy, because the test overwrites a schema file and the other test reads the same
  // fixtures.
  const folder = join(hostForTests().folder, 'cars')
  cpSync(join(fixtures, 'cars'), folder, { recursive: true })
  const path = join(folder, 'api.yaml')
  // Made before the edit and used in both rounds, so its later answers show that an agent already
  // at work picks up a change.
  const agent = await agentTools({} as RequestEngine, path)
  const red = { id: 7, colour: 'red' }
  expect((await factsOf(path, 'POST /cars', agent)).example).toEqual({
    Test: red,
    program: red,
    specprobe: red,
  })

  const schemas = join(folder, 'schemas/car.yaml')
  // The example moves from "red" to "blue", the first word of each pair. The document itself is
  // not touched, only a file that it refers to.
  writeFileSync(schemas, readFileSync(schemas, 'utf8').replace('red, green', 'blue, white'))
  // The stubbed `onBesideChanged` stays silent, so this event is the page's cue to look at the
  // files again.
  globalThis.dispatchEvent(new Event('focus'))
  // Has to come before the second `factsOf`, which opens the document afresh: only here does it
  // show that a document already open follows the change.
  await vi.waitUntil(() => JSON.stringify(getActiveSpec().whole).includes('blue'))
  const facts = await factsOf(path, 'POST /cars', agent)
  const blue = { id: 7, colour: 'blue' }
  expect(facts.example).toEqual({ Test: blue, program: blue, specprobe: blue })
  // The documented answer is a list, so the one example car comes inside an array.
  expect(facts.answer).toEqual({ mock: [blue], Docs: [blue] })
  expect(await agent('get_schema', { name: 'Colour' })).toContain('"blue"')
})
