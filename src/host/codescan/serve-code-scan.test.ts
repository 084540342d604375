import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { explanationBody } from '../../ai/model/service-failure'
import { type AiTransport, httpResponse } from '../../ai/model/transport'
import type { GapReview, ScanAiSettings } from '../../codescan/model/records'
import type { OpenApiDocument } from '../../openapi/document'
import { builtReader } from '../../source-code/test/built-reader'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { serveCodeScan } from './serve-code-scan'

let program = ''
beforeAll(async () => {
  program = await builtReader()
})

const app = (routes: string) => `
import express from 'express'
const app = express()
${routes}
app.listen(3000)
`
const pets = "app.get('/pets', (req, res) => { res.json([{ id: 1 }]) })"
const open = "app.post('/pets', (req, res) => { const { pet } = req.body; res.status(201).json(save(pet)) })"

function project(code: string): string {
  const root = mkdtempSync(join(tmpdir(), 'api-'))
  mkdirSync(join(root, 'src'))
  writeFileSync(join(root, 'package.json'), '{"name":"@shop/pets"}')
  writeFileSync(join(root, 'src/app.ts'), app(code))
  return root
}

const noModel: AiTransport = { post: async () => httpResponse(503, 'Service Unavailable', '') }

/** A host with a window whose user answers each question as `answers` says. */
function scanner(answers: (string[] | null)[], model = noModel) {
  const { host, folder } = hostForTests()
  serveCodeScan(host, model, { program })
  const questions: string[] = []
  host.ask = async (_, question) => {
    questions.push(question.title)
    return answers.shift() ?? null
  }
  return { ...windowOf(host), host, folder, questions }
}

test('a folder that was chosen is scanned, and its snapshot is there the next time', async () => {
  const root = project(`${pets}\n${open}`)
  const { ask, heard, questions } = scanner([[root], [root]])
  expect(await ask('code-scan:select-folder')).toEqual({ success: true, root, previousSidecar: null })

  const result = await ask('code-scan:run', { root })
  if (!result.success) throw new Error(result.error)
  const { document, documentValid, report, sidecar, gapReviews } = result
  expect([documentValid, document.info!.title, Object.keys(document.paths!)]).toEqual([
    true,
    '@shop/pets',
    ['/pets'],
  ])
  expect(report).toMatchObject({
    filesScanned: 1,
    frameworks: ['express'],
    routesConfirmed: 1,
    routesPartial: 1,
  })
  expect(gapReviews!.map(({ id }) => id)).toEqual(['POST /pets', 'GET /pets'])
  expect(gapReviews![0]!.request.handlerSource).toBe(`--- src/app.ts:5 ---\n${open}`)
  const phases = heard('code-scan:progress').map(({ phase }) => phase)
  expect(phases).toEqual(['analyze', 'extract', 'routes-discovered'])

  const all = await ask('code-scan:run', { root, review: true, reviewRoutes: ['GET /pets'] })
  expect(all.gapReviews!.map(({ id }) => id)).toEqual(['GET /pets'])

  await ask('code-scan:write-sidecar', { root, sidecar: { ...sidecar, documentId: 'd1' } })
  const again = await ask('code-scan:select-folder')
  expect(again.previousSidecar).toEqual({ ...sidecar, documentId: 'd1' })
  expect(questions).toHaveLength(2)
})

test('of several services in one folder, one can be looked at alone', async () => {
  const root = mkdtempSync(join(tmpdir(), 'shop-'))
  for (const [name, code] of Object.entries({ orders: open, users: `${pets}\n${open}` })) {
    mkdirSync(join(root, name))
    writeFileSync(join(root, name, 'package.json'), JSON.stringify({ name }))
    writeFileSync(join(root, name, 'app.ts'), app(code))
  }
  const { ask, questions } = scanner([[root]])
  await ask('code-scan:select-folder')
  const all = await ask('code-scan:run', { root })
  expect(all.report!.services).toEqual([
    { folder: 'users', routes: 2 },
    { folder: 'orders', routes: 1 },
  ])
  const chosen = await ask('code-scan:select-service', { root, folder: 'orders' })
  expect(chosen).toEqual({ success: true, root: join(root, 'orders'), previousSidecar: null })
  const { project, report } = await ask('code-scan:run', { root: chosen.root! })
  expect([project!.operations.map(({ method }) => method), report!.services]).toEqual([['POST'], undefined])
  expect(questions).toHaveLength(1)
})

test('a folder that only a document names is read when the user agrees', async () => {
  const root = project(pets)
  const { ask, questions } = scanner([null, []])
  expect(await ask('code-scan:run', { root })).toEqual({ success: false, error: 'The folder was not read.' })
  expect(await ask('code-scan:run', { root })).toMatchObject({ success: true })
  expect(await ask('code-scan:run', { root })).toMatchObject({ success: true })
  expect(questions).toEqual(Array(2).fill('hostQuestions.readFolder.title'))
})

test('who has chosen a folder has chosen what lies in it, not what is called alike or linked there', async () => {
  const root = project(pets)
  const alike = `${root}-private`
  mkdirSync(alike)
  symlinkSync(alike, join(root, 'linked'))
  const before = Array.from({ length: 200 }, (_, index) => `/earlier/${index}`)
  const { ask, folder, questions } = scanner([[root]])
  writeFileSync(join(folder, 'scanned-folders.json'), JSON.stringify({ folders: before }))
  await ask('code-scan:select-folder')
  const { sidecar } = await ask('code-scan:run', { root })
  for (const other of [alike, join(root, 'linked')]) {
    const refused = { success: false, error: 'The folder was not read.' }
    expect(await ask('code-scan:run', { root: other })).toEqual(refused)
    expect(await ask('code-scan:write-sidecar', { root: other, sidecar: sidecar! })).toEqual(refused)
  }
  expect(readdirSync(alike), 'nothing is written where nobody has agreed').toEqual([])
  expect(questions).toHaveLength(5)
  expect(await ask('code-scan:write-sidecar', { root: join(root, 'src'), sidecar: sidecar! })).toEqual({
    success: true,
  })
  expect(questions).toHaveLength(5)
})

test('a window stops its own scan, and a folder without an API is no failure', async () => {
  const root = mkdtempSync(join(tmpdir(), 'empty-'))
  const { host, ask } = scanner([[root]])
  await ask('code-scan:select-folder')
  const stopped = ask('code-scan:run', { root })
  await vi.waitFor(async () => expect(await ask('code-scan:cancel')).toEqual({ success: true }))
  expect(await stopped).toEqual({ success: false, error: 'Stopped.' })
  const scanned = ask('code-scan:run', { root })
  await windowOf(host).ask('code-scan:cancel')
  expect(await scanned, 'another window can not stop it').toMatchObject({
    success: true,
    documentValid: true,
    project: { operations: [], components: [], unresolved: [] },
  })
})

test('a new scan keeps every word of the user, and what has left the code', async () => {
  const root = project(`${pets}\n${open}`)
  const { ask } = scanner([[root]])
  await ask('code-scan:select-folder')
  const first = await ask('code-scan:run', { root })
  if (!first.success) throw new Error(first.error)
  const current = structuredClone(first.document) as OpenApiDocument
  current.info!.title = 'Pets by hand'
  Object.assign(current, { 'x-korrindal-scan': { root } })
  const list = current.paths!['/pets']!.get as Record<string, unknown>
  Object.assign(list, {
    description: 'Mine',
    summary: 'All pets',
    'x-korrindal-scan-review': { status: 'complete' },
  })

  writeFileSync(
    join(root, 'src/app.ts'),
    app(
      "app.get('/pets', (req, res) => { const { q } = req.query; res.json([{ id: 1, name: 'Rex' }]) })\napp.get('/new', (req, res) => res.sendStatus(204))",
    ),
  )
  const second = await ask('code-scan:run', { root })
  if (!second.success) throw new Error(second.error)
  const merged = await ask('code-scan:merge', {
    current,
    scanned: second.document,
    previousSidecar: first.sidecar,
    sidecar: second.sidecar,
  })
  const { paths, info, ...rest } = merged.document!
  expect([info!.title, rest['x-korrindal-scan']]).toEqual(['Pets by hand', { root }])
  expect(Object.keys(paths!)).toEqual(['/pets', '/new'])
  expect(paths!['/pets']!.post).toEqual(current.paths!['/pets']!.post)
  expect(paths!['/pets']!.get).toMatchObject({
    summary: 'All pets',
    description: 'Mine',
    'x-korrindal-scan-review': { status: 'complete' },
    parameters: [{ name: 'q', in: 'query' }],
    responses: {
      200: { content: { 'application/json': { schema: { items: { required: ['id', 'name'] } } } } },
    },
  })
  expect(await ask('code-scan:validate-document', { document: merged.document! })).toMatchObject({
    success: true,
    documentValid: true,
    document: merged.document,
  })
})

const ai: ScanAiSettings = { baseURL: 'https://ai.example/api/ai', apiKey: '', model: 'm' }
const reply = (content: string, finish = 'stop') =>
  httpResponse(200, 'OK', JSON.stringify({ choices: [{ finish_reason: finish, message: { content } }] }))

/** A model with these answers, and what it was asked each time. */
function modelSaying(...answers: object[]) {
  const post = vi.fn<AiTransport['post']>(async () => reply(JSON.stringify(answers.shift())))
  const questions = () =>
    post.mock.calls.map(([, { body }]) => JSON.parse(JSON.parse(body).messages.at(-1).content))
  return { post, questions }
}

test('what a model proposes closes gaps, and is marked as its work', async () => {
  const save = (password: string) => `const save = (pet) => store({ password: '${password}' }, pet)`
  const root = project(`${open}\n${save('xK9#mQ2$vL7w')}`)
  const bodySchema = { type: 'object', properties: { pet: { type: 'string' } }, required: ['pet'] }
  const answer = { bodySchema, responseSchemas: { 201: { type: 'integer' } }, confidence: 'high' }
  const { post, questions } = modelSaying(
    { paths: 'None (src/app.ts)' },
    { ...answer, responseSchemas: { 201: { type: 'string' } }, odd: 1 },
    answer,
    { outcome: 'no-change' },
  )
  const { ask } = scanner([[root]], { post })
  await ask('code-scan:select-folder')
  const { project: found, gapReviews } = await ask('code-scan:run', { root })
  const [review] = gapReviews!
  expect(found!.operations[0]!.gaps).toEqual(['body-schema-unknown', 'response-schema-unknown'])

  const { resolution } = await ask('code-scan:propose-gap', { review: review!, ai })
  expect(resolution).toEqual({
    bodySchema,
    responseSchemas: { 201: { type: 'integer' } },
    confidence: 'high',
  })
  const [program, sent, merged, again] = questions()
  expect(program).toMatchObject({
    frameworks: ['express'],
    routes: ['POST /pets (src/app.ts:4)'],
    signIn: { anybody: 1 },
    files: './ package.json\n  src/ app.ts',
  })
  const inContract = (type: string) => ({
    responses: { 201: { content: { 'application/json': { schema: { type } } } } },
  })
  expect([merged, again].map(({ contract }) => contract)).toMatchObject(['string', 'integer'].map(inContract))
  const shown = (password: string) =>
    `--- src/app.ts:4 ---\n${open}\n\n--- src/app.ts:5 ---\n${save(password)}`
  expect(review!.request.handlerSource).toBe(shown('xK9#mQ2$vL7w'))
  expect(sent).toMatchObject({
    operation: 'POST /pets',
    program: { paths: 'None (src/app.ts)' },
    asked: ['bodySchema', 'responseSchemas'],
    open: [
      'requestBody (application/json).pet',
      'responses.201 (application/json)',
      'security: nothing was found that callers need; whether anybody may do this',
    ],
    handlerSource: shown('[secret: 12 characters, given in the code]'),
  })

  const decided = await ask('code-scan:apply-gap', {
    operations: found!.operations,
    review: review!,
    decision: { action: 'accept', resolution: resolution! },
  })
  expect(decided).toMatchObject({
    applied: true,
    operation: {
      gaps: [],
      requestBody: { content: [{ schema: { ...bodySchema, 'x-ai-inferred': true } }] },
      responses: [{ statusCode: '201', content: [{ schema: { type: 'integer', 'x-ai-inferred': true } }] }],
    },
  })
  const finalized = await ask('code-scan:finalize-review', {
    project: { ...found!, operations: [decided.operation!] },
  })
  expect(finalized).toMatchObject({ documentValid: true })
  const nothing = await ask('code-scan:apply-gap', {
    operations: found!.operations,
    review: review!,
    decision: { action: 'accept', resolution: { confidence: 'low' } },
  })
  expect(nothing).toEqual({ success: true, applied: false, operation: found!.operations[0] })
})

test.each<[string, ReturnType<typeof httpResponse>, object, number]>([
  ['words', reply('I think …'), { reason: 'parse', diagnostic: 'INVALID_JSON' }, 1],
  [
    'a page for people',
    httpResponse(200, 'OK', '<html>'),
    { reason: 'parse', diagnostic: 'INVALID_RESPONSE_ENVELOPE' },
    1,
  ],
  ['a list', reply('[]'), { reason: 'parse', diagnostic: 'UNSUPPORTED_REVIEW_SHAPE' }, 1],
  [
    'a text for a schema',
    reply('{"bodySchema":"string"}'),
    { reason: 'parse', diagnostic: 'SCHEMA_REJECTED' },
    1,
  ],
  ['half an answer', reply('{"body', 'length'), { reason: 'output_limit' }, 1],
  ['nothing', reply(''), { reason: 'output_empty' }, 1],
  ['a refused key', httpResponse(401, '', ''), { reason: 'auth' }, 1],
  ['no credit', httpResponse(402, '', ''), { reason: 'credits' }, 1],
  ['too many requests', httpResponse(429, '', ''), { reason: 'rate' }, 3],
  [
    'our own word that there is none',
    httpResponse(503, '', explanationBody({ code: 'model_missing', message: 'No model.' })),
    { reason: 'config' },
    1,
  ],
])('a model that answers with %s', async (_, response, expected, requests) => {
  vi.useFakeTimers({ shouldAdvanceTime: true, advanceTimeDelta: 500 })
  const post = vi.fn<AiTransport['post']>(async () => response)
  const { ask } = scanner([], { post })
  const review: GapReview = {
    id: '1',
    method: 'get',
    path: '/',
    gaps: [],
    request: { handlerSource: 'a()', gaps: [], contract: {} },
  }
  expect(await ask('code-scan:propose-gap', { review, ai })).toMatchObject({ success: false, ...expected })
  expect(post).toHaveBeenCalledTimes(requests)
  vi.useRealTimers()
})

test('a model that lacks some code names it, and answers once it has that', async () => {
  const root = project(`${pets}\n${open}`)
  const files = {
    'src/roles.py': `class Role:
    """Rights"""
    @checked
    def update(
        self, data
    ) -> dict:
        return {"id": self.id}

    def other(self): pass`,
    'src/users.py': 'class User:\n    def update(self): pass',
    'src/schemas.yaml': 'PetUpdate:\n  type: object\n  required: [name]\nOther:\n  type: string',
    '.env': 'PetUpdate=hidden',
    'config/application.yml': 'shop:\n  name: Pets\ndatasource:\n  password: swordfish',
  }
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const { post, questions } = modelSaying(
    { paths: 'No prefix' },
    { needs: ['Role.update', 'PetUpdate', 'datasource', 'nowhere'] },
    { bodySchema: { type: 'object' } },
    { outcome: 'no-change', proof: { body: 'src/roles.py:4', signIn: null }, correction: '/api is one' },
    { outcome: 'no-change' },
    { paths: '' },
    ...[{ outcome: 'no-change' }, { outcome: 'no-change' }],
  )
  const { ask } = scanner([[root]], { post })
  await ask('code-scan:select-folder')
  const { gapReviews } = await ask('code-scan:run', { root })
  const { resolution } = await ask('code-scan:propose-gap', { review: gapReviews![0]!, ai })
  expect(resolution).toMatchObject({ bodySchema: { type: 'object' }, unproven: ['signIn'] })
  expect(questions()[2].code).toBe(`--- src/roles.py:3 in Role ---
    @checked
    def update(
        self, data
    ) -> dict:
        return {"id": self.id}

--- src/schemas.yaml:1 ---
PetUpdate:
  type: object
  required: [name]

--- config/application.yml:3 ---
datasource:
  password: [secret: 9 characters, given in the code]

--- nowhere is not defined here ---`)

  // What holds for all operations is known by now, and until the code is read anew.
  const propose = () => ask('code-scan:propose-gap', { review: gapReviews![1]!, ai })
  await propose()
  expect(questions().at(-1).program).toEqual({ paths: 'No prefix', corrections: '/api is one\n' })
  await ask('code-scan:run', { root })
  await Promise.all([propose(), propose()])
  expect(questions().map(({ operation, files }) => operation ?? (files && 'all'))).toEqual([
    'all',
    ...['POST /pets', undefined, 'POST /pets'],
    'GET /pets',
    ...['all', 'GET /pets', 'GET /pets'],
  ])
})

test('a model is asked for what it may say, and understood whatever it writes around that', async () => {
  const post = vi.fn<AiTransport['post']>(async () =>
    reply(
      '<think>{ a body? }</think>\n```json\n{"outcome":"insufficient","bodySchema":{},"proof":{"body":null}}\n```',
    ),
  )
  const { ask } = scanner([], { post })
  const propose = (...gaps: string[]) => {
    const schema = { type: 'string', example: 'ghp_16C7e42F292c6912E7710c838347Ae178B4a' }
    const responses = [
      { statusCode: '200', content: [{ mediaType: 'text/plain', schema }] },
      { statusCode: '404', description: 'None', content: [{ mediaType: 'text/plain', schema: {} }] },
    ]
    const contract = { responses }
    const request = { handlerSource: 'a()', gaps, contract, schemas: { Token: schema } }
    return ask('code-scan:propose-gap', { review: { id: '1', method: 'get', path: '/', gaps, request }, ai })
  }
  const insufficient = { success: true, resolution: { outcome: 'insufficient' } }
  expect(await propose('odd'), 'what nobody could say').toMatchObject(insufficient)
  expect(post).not.toHaveBeenCalled()
  expect(await propose('path-dynamic', 'body-unknown')).toMatchObject(insufficient)
  expect(post).toHaveBeenCalledOnce()
  const [, { body }] = post.mock.calls[0]!
  expect(body, 'what a document keeps secret').not.toContain('ghp_')
  expect(JSON.parse(JSON.parse(body).messages[1].content)).toMatchObject({
    asked: ['address', 'bodySchema'],
    open: [
      'operation: at which address the program answers it',
      'requestBody: whether there is one, and what is in it',
    ],
    contract: { responses: { 404: { description: 'None' } } },
  })
})

test('a project that can not be read is no project without that code', async () => {
  const needs = { needs: ['Role.update'] }
  const { post, questions } = modelSaying(needs, needs, { outcome: 'no-change' })
  const { ask } = scanner([], { post })
  const request = { handlerSource: 'a()', gaps: [], contract: {}, root: undefined }
  const review: GapReview = { id: '1', method: 'get', path: '/', gaps: [], request }
  expect(await ask('code-scan:propose-gap', { review, ai })).toMatchObject({ success: true })
  const [, ...told] = questions()
  expect(told.map(({ code }) => code)).toEqual(Array(2).fill(expect.stringMatching(/could not be read/)))
  expect(told.map(({ note }) => note)).toEqual(['Answer, or look further: 5 times left.', 'Answer now.'])
})

test('a contract that has no room in one question is not right before all of it was read', async () => {
  const long = (title: string) => ({ type: 'object', title, description: 'x'.repeat(20_000) })
  const names = ['Pet', 'Shop']
  const schemas = Object.fromEntries(names.map((name) => [name, long(name)]))
  const schema = { anyOf: names.map((name) => ({ $ref: `#/components/schemas/${name}` })) }
  const contract = {
    responses: [{ statusCode: '200', content: [{ mediaType: 'application/json', schema }] }],
  }
  const right = { outcome: 'no-change', confidence: 'high' }
  const { post, questions } = modelSaying(right, right)
  const { ask } = scanner([], { post })
  const request = { handlerSource: 'a()', gaps: [], contract, schemas }
  const review: GapReview = { id: '1', method: 'get', path: '/', gaps: [], request }
  expect(await ask('code-scan:propose-gap', { review, ai })).toEqual({ success: true, resolution: right })
  expect(questions().map((one) => Object.keys(one.schemas))).toEqual([['Pet'], ['Shop']])
})

test('the snapshot of a scan stands in the folder as a file that people can read', async () => {
  const root = project(pets)
  const { ask } = scanner([[root], [root]])
  await ask('code-scan:select-folder')
  const { sidecar } = await ask('code-scan:run', { root })
  await ask('code-scan:write-sidecar', { root, sidecar: sidecar! })
  const stored = JSON.parse(readFileSync(join(root, '.korrindal/discovery.json'), 'utf8'))
  expect(stored.routes).toEqual([
    { key: 'GET /pets', fingerprint: expect.stringMatching(/^[0-9a-f]{8}$/), method: 'GET', path: '/pets' },
  ])
  writeFileSync(join(root, '.korrindal/discovery.json'), '{"routes":[1]}')
  expect(await ask('code-scan:select-folder')).toEqual({ success: true, root, previousSidecar: null })
})
