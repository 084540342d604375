/*
 * Drives the scan of a source folder from the dialog to the stored document, in one app that the
 * tests share. A test writes a small Express project to disk, scans it, decides in the workspace
 * what to take over, and reads the result from the document store. Several tests then change the
 * code or the document and scan again, to see what an update keeps. Where a model takes part, its
 * replies are queued beforehand and used up in order, so their number and order must match the
 * requests the app makes.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { parseYaml } from '../src/openapi/parse-spec'
import { documentStoreOf } from './document-store'
import { findings } from './findings'
import { connectModel, type ModelReply, startModel } from './servers/model'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')
let model: Awaited<ReturnType<typeof startModel>>
beforeAll(async () => {
  model = await startModel()
})
afterAll(() => model.close())

const button = (name: string) => app.page.locator(`button::-p-text(${name})`)
const click = (name: string) => button(name).click()
const clickNamed = (name: string) => app.page.locator(`::-p-aria([name="${name}"])`).click()
const row = (path: string) => app.page.locator(`.kre-tree-nodeRow::-p-text(${path})`)

/** An Express project with one file. */
function project(name: string, ...routes: string[]) {
  const root = join(app.home, name)
  mkdirSync(root, { recursive: true })
  writeFileSync(join(root, 'package.json'), JSON.stringify({ name: `@shop/${name}` }))
  const code = ["import express from 'express'", 'const app = express()', ...routes, 'app.listen(3000)']
  writeFileSync(join(root, 'app.js'), `${code.join('\n')}\n`)
  return root
}

/**
 * The handler reads one field of the body without saying its type, so the scan leaves the body
 * schema open and the endpoint is pending for review.
 */
const takes = (method: string, path: string) =>
  `app.${method}('${path}', (req, res) => { const { thing } = req.body; save(thing); res.sendStatus(204) })`

/**
 * Leaves the page in the scan workspace with nothing stored yet. The folder must exist before the
 * call, and the caller has to finish or cancel the dialog, since documents are created and updated
 * from there.
 */
async function scan(root: string) {
  const { page } = app
  await page.evaluate(() => location.assign('#/spec?scan=code'))
  await click('Select project folder')
  await page.locator('::-p-aria([name="Name or path"])').fill(root)
  await page.keyboard.press('Enter')
  await click('Choose this folder')
  await page.waitForSelector(`.kr-scan-folder ::-p-text(${root})`)
  await click('Start scan')
  await page.waitForSelector('.kr-scan-workspace')
}

const named = { type: 'object', properties: { thing: { type: 'string' } } }
const proposal = JSON.stringify({ bodySchema: named, confidence: 'high', rationale: 'The first line.' })

/** What a model notes of the whole program before all else, and says when it looks at its answer again. */
const notes = JSON.stringify({ paths: 'Nothing stands in front of them.' })
/**
 * A proposal is followed by a second request in which the model looks at its own answer. This
 * reply lets the proposal stand, so an endpoint with a proposal takes two replies from the queue.
 */
const isRight = '{"outcome":"no-change"}'

test('a folder becomes a document, and later changes of its code reach that without touching what people wrote', async () => {
  const { page } = app
  const store = await documentStoreOf(page)
  const routes = ['/pets', '/orders', '/carts', '/labels'].map((path) => takes('post', path))
  const root = project('shop', ...routes, "app.get('/health', (req, res) => res.json({ ok: true }))")
  await scan(root)

  expect(await findings(page)).toEqual([])

  // Three proposals: taken over, corrected and refused.
  await connectModel(page, model, notes, ...Array(3).fill([proposal, isRight]).flat())
  // The first press selects the four POST routes and the second takes /labels out again, which
  // leaves three for the model. /health answers with a known object and is not pending.
  await click('Select pending endpoints')
  await clickNamed('Select for AI review POST /labels')
  await click('Review selected (3)')
  const decide = (name: string) => page.locator(`.kr-gap-route > footer button::-p-text(${name})`).click()
  const open = (path: string) => page.locator(`.kr-gap-review-navigator button::-p-text(${path})`).click()
  await open('/carts')
  await decide('Accept')
  await open('/orders')
  await page.locator('summary::-p-text(Editable schema proposal)').click()
  await page.locator('textarea.kr-scan-code').click()
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  await page.keyboard.type('{"bodySchema":{"type":"array","items":{"type":"integer"}}}')
  await decide('Accept')
  await open('/pets')
  await decide('Reject')
  await page.waitForSelector('.kr-gap-review ::-p-text(3 of 3 reviewed)')
  expect(await findings(page)).toEqual([])
  await click('Finalize and review spec')

  // The fourth is completed by hand.
  await row('/labels').click()
  await click('Edit this endpoint')
  expect(await findings(page)).toEqual([])
  await clickNamed('Summary')
  await page.keyboard.type('Print a label')
  await click('Save edits for review')
  await page.waitForSelector('.kr-scan-operation h2::-p-text(Print a label)')
  await click('Create specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))

  const { activeId, documents } = await store.state()
  const text = async () => (await store.state()).documents.find(({ id }) => id === activeId)!.value
  expect(documents.at(-1)!.name).toBe('shop.yaml')
  const created = await text()
  expect(created).toContain('summary: Print a label')
  // /carts was accepted as proposed and /orders with a corrected schema, so two operations carry
  // the mark. /pets, whose proposal was refused, must not.
  expect(created.match(/x-ai-inferred: true/g)).toHaveLength(2)
  expect(created.match(/status: needs-review/g)).toHaveLength(2)
  // The root is written as a dot, not as a path on this disk, and the scan mark stands at the very
  // end of the document. The cut made below relies on that place.
  expect(created).toMatch(/\nx-korrindal-scan:\n {2}root: \.\n {2}code: \S+\n$/)

  // A week later.
  const own = created
    .replace('  /pets:\n', '  /pets: # our best\n')
    .replace('summary: Print a label', 'summary: "Print a label"\n      description: By hand')
  // The edits are such as a person makes: a comment, quotes and a description. Parsing and
  // rewriting the whole text could lose the first two, which the comparison below would show.
  await store.call('update', activeId!, own)
  const health = "app.get('/health', (req, res) => res.json({ ok: true }))"
  // Replaces the code and updates the document from it. The routes given must differ from the code
  // before by one added and one removed, or the wait for that count runs out.
  async function update(...now: string[]) {
    project('shop', ...now, health)
    await scan(root)
    await page.waitForSelector('.kr-modal ::-p-text(1 new · 1 removed)')
    await click('Update current specification')
    await page.waitForFunction(() => !document.querySelector('.kr-modal'))
    return text()
  }
  const updated = await update(...routes.slice(1), takes('put', '/stock'))
  const added = updated.indexOf('  /stock:\n')
  expect(added).toBeGreaterThan(0)
  // Cuts the new path out, from its key to the scan mark after it. The search includes the colon
  // and the newline, so the longer key x-korrindal-scan-review inside an operation does not end
  // the cut early.
  const rest = updated.slice(0, added) + updated.slice(updated.indexOf('x-korrindal-scan:\n', added))
  const withoutLines = (yaml: string) => yaml.replace(/\n {10}line: \d+|\n {2}code: .+/g, '')
  // Equality with the person's text also means that /pets stays, comment included, though its
  // route is gone from the code.
  expect(withoutLines(rest.replace('  - name: stock\n', ''))).toBe(withoutLines(own))

  // JSON stays JSON.
  await store.call('update', activeId!, JSON.stringify(parseYaml(updated), null, 4))
  const json = await update(...routes.slice(1), takes('put', '/shelves'))
  // Four spaces of indentation were written and four must come back; another indentation or a
  // trailing newline would break the equality.
  expect(JSON.stringify(JSON.parse(json), null, 4)).toBe(json)
  expect(Object.keys(JSON.parse(json).paths)).toContain('/shelves')
})

test('whoever scans again begins with what the document says, and loses no word to the code', async () => {
  const { page } = app
  const store = await documentStoreOf(page)
  const answers = (path: string, value: string) => `app.get('${path}', (req, res) => res.json(${value}))`
  const gone = answers('/gone', '{ ok: true }')
  const root = project('words', answers('/pets', '{ id: 1 }'), answers('/carts', '{ id: 1 }'), gone)
  await scan(root)
  await click('Create specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  const created = (await store.state()).documents.at(-1)!
  const own = parseYaml(created.value) as { paths: Record<string, { get: Record<string, unknown> }> }
  const list = { type: 'array', items: { type: 'string' } }
  own.paths['/pets']!.get.responses = {
    200: { description: 'All of them', content: { 'application/json': { schema: list } } },
  }
  // Somebody takes this path out while its route still exists in the code. The next scan has to
  // offer it beside the list, where a button brings it back.
  delete own.paths['/gone']
  await store.call('update', created.id, JSON.stringify(own))
  // With another document created last, the next scan cannot simply take the newest one and has to
  // find words.yaml.
  await store.call('create', 'Another')

  project('words', answers('/pets', '{ id: 1, age: 2 }'), answers('/carts', '{ id: 1 }'), gone)
  await scan(root)
  await page.waitForSelector('.kr-modal ::-p-text(Updates "words.yaml" in place)')
  await page.waitForSelector('.kr-scan-routes-beside ::-p-text(responses.200 (application/json))')
  expect(await findings(page)).toEqual([])
  await row('/carts').click()
  await click('Edit this endpoint')
  await clickNamed('Summary')
  await page.keyboard.type('What somebody buys')
  await click('Save edits for review')
  await page.waitForSelector('.kr-scan-operation h2::-p-text(What somebody buys)')
  // Nothing that was completed goes by one press.
  await click('Change folder')
  await page.waitForSelector('[role="dialog"] ::-p-text(Discard what was completed?)')
  await page.keyboard.press('Escape')
  // Two dialogs are open while the question is asked; one left means that Escape closed the
  // question and kept the scan with its edits.
  await page.waitForFunction(() => document.querySelectorAll('.kr-modal').length === 1)
  await page.locator('.kr-scan-routes-beside button').click()
  await page.waitForSelector('.kre-tree-nodeRow::-p-text(gone)')
  // The document goes on meanwhile.
  const info = { title: 'Words', version: '2' }
  // The summary typed in the scan is not stored yet, and now the document changes under the open
  // dialog. The update has to join both, so the result must hold the summary from the one and the
  // description from the other.
  Object.assign(own.paths['/carts']!.get, { description: 'Written meanwhile' })
  await store.call('update', created.id, JSON.stringify({ ...own, info }))
  await click('Update current specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))

  const { activeId, documents } = await store.state()
  expect(activeId).toBe(created.id)
  const { paths, ...updated } = JSON.parse(documents.find(({ id }) => id === activeId)!.value)
  expect(Object.keys(paths)).toEqual(['/pets', '/carts', '/gone'])
  expect(updated.info).toEqual(info)
  expect(paths['/carts'].get).toMatchObject({
    summary: 'What somebody buys',
    description: 'Written meanwhile',
  })
  // The responses written by hand win over those of the code, and the disagreement is recorded in
  // the operation.
  expect(paths['/pets'].get).toMatchObject({
    responses: own.paths['/pets']!.get.responses as object,
    'x-korrindal-scan-review': {
      status: 'needs-review',
      differences: ['responses.200 (application/json)'],
    },
  })
})

test('an update that was undone can be made again, and a renamed router takes its words along', async () => {
  const { page } = app
  const store = await documentStoreOf(page)
  // The handlers return their own path end, '' or '/:id/bills', so the two differ from each other,
  // while a new router name changes the path and leaves both handlers as they were.
  const routesOf = (router: string) =>
    ['', '/:id/bills'].map((end) => `app.get('/${router}${end}', (req, res) => res.json({ id: '${end}' }))`)
  const health = "app.get('/health', (req, res) => res.json({ ok: true }))"
  const root = project('hotel', ...routesOf('guests'), health)
  await scan(root)
  await click('Create specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  const { id, value } = (await store.state()).documents.at(-1)!
  const text = async () => (await store.state()).documents.find((one) => one.id === id)!.value
  const own = value.replaceAll('    get:\n', '    get:\n      description: Mine\n')
  await store.call('update', id, own)

  project('hotel', ...routesOf('people'), health)
  const update = async () => {
    await scan(root)
    // What has only moved is neither new nor removed.
    const told = '.kr-scan-routes-beside, .kr-modal ::-p-text(2 new), .kr-modal ::-p-text(2 removed)'
    // The selector list matches the side panel and either count, so an empty result rules out all
    // three at once.
    expect(await page.$$eval(told, (all) => all.map((one) => one.textContent))).toEqual([])
    await click('Update current specification')
    await page.waitForFunction(() => !document.querySelector('.kr-modal'))
    return text()
  }
  const updated = await update()
  expect(Object.keys((parseYaml(updated) as { paths: object }).paths)).toEqual([
    '/people',
    '/people/{id}/bills',
    '/health',
  ])
  expect(updated.match(/description: Mine/g)).toHaveLength(3)
  await page.keyboard.down('Control')
  await page.keyboard.press('z')
  await page.keyboard.up('Control')
  await expect.poll(text).toBe(own)
  // After the undo the document is as it was before the update, while the code on disk still says
  // people. The same scan therefore has to give the same text again, character for character.
  expect(await update()).toBe(updated)
})

test('one of several services in a folder becomes a document of its own, which is found again', async () => {
  const { page } = app
  const answers = (path: string) => `app.get('${path}', (req, res) => res.json({ id: 1 }))`
  project('services/orders', answers('/orders'))
  project('services/users', answers('/users'), answers('/users/:id'))
  // Scans the parent folder and then picks one service in it. The 1 in the option agrees with the
  // single route of orders; users has two.
  const choose = async () => {
    await scan(join(app.home, 'services'))
    await clickNamed('This folder has several services')
    await page.locator('[role=option]::-p-text(orders · 1)').click()
  }
  await choose()
  await page.waitForSelector('.kr-scan-path ::-p-text(services/orders)')
  await click('Create specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  await choose()
  await page.waitForSelector('.kr-modal ::-p-text(Updates "services-orders.yaml" in place)')
  await click('Cancel')
})

test('an operation that leaves nothing open is checked as well: its address and how callers sign in are taken over, what nothing proves is open, and what nobody can call goes', async () => {
  const { page } = app
  const answering = (path: string) => `app.get('${path}', (req, res) => res.json([{ id: 1 }]))`
  const root = project('keys', answering('/orders'), answering('/topic'))
  writeFileSync(join(root, 'gate.js'), 'export function gate(req) {\n  return req.get("X-Shop-Key")\n}\n')
  await scan(root)
  const signIn = [{ type: 'apiKey', in: 'header', name: 'X-Shop-Key' }]
  const rationale = 'gate() reads the key.'
  // The null under proof says that nothing backs the responses, which is why the review shows the
  // response schema as open and the stored operation keeps that gap.
  const found = JSON.stringify({
    ...{ address: '/shop/orders', signIn, proof: { responses: null } },
    ...{ confidence: 'high', rationale },
  })
  const unserved = '{"served":false,"proof":{"path":"app.js:4"},"rationale":"It is a topic."}'
  await connectModel(page, model, notes, '{"needs":["gate"]}', found, isRight, unserved)
  await click('Review selected (2)')
  await page.waitForSelector(`.kr-gap-route ::-p-text(${rationale})`)
  // Request 0 asks for the notes and request 1 is answered with the need for gate, so the source
  // of gate has to appear in the one at index 2.
  const [, , second] = model.requests
  expect(second!.body.messages.at(-1)!.content).toContain('export function gate(req)')
  await page.waitForSelector('.kr-gap-route ::-p-text(Stays open: Response schema unknown)')
  expect(await findings(page)).toEqual([])
  const accept = () => page.locator('.kr-gap-route > footer button::-p-text(Accept)').click()
  await accept()
  await page.locator('.kr-gap-review-navigator button::-p-text(/topic)').click()
  await page.waitForSelector('.kr-gap-route ::-p-text(It is a topic.)')
  await accept()
  await click('Finalize and review spec')
  await row('/shop').waitHandle()
  await click('Create specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  const store = await documentStoreOf(page)
  const created = async () => {
    const { activeId, documents } = await store.state()
    return parseYaml(documents.find(({ id }) => id === activeId)!.value) as { paths: object }
  }
  expect(await created()).toMatchObject({
    paths: {
      '/shop/orders': {
        get: {
          security: [{ apiKey: [] }],
          'x-korrindal-scan-review': { gaps: ['response-schema-unknown'], status: 'needs-review' },
        },
      },
    },
    components: { securitySchemes: { apiKey: signIn[0] } },
  })

  // A later scan still leads to the old address, and knows the right one.
  await scan(root)
  const beside = await page.$$eval('.kr-scan-routes-beside code', (all) => all.map((one) => one.textContent))
  // The code still says /orders, but that is known as /shop/orders by now and is not listed.
  // /topic, dropped earlier as not served, is listed and yet stays out of the updated document.
  expect(beside).toEqual(['/topic'])
  await click('Update current specification')
  await page.waitForFunction(() => !document.querySelector('.kr-modal'))
  expect(Object.keys((await created()).paths)).toEqual(['/shop/orders'])
})

test('why a model proposed nothing is told, and asking again is left to where it helps', async () => {
  const { page } = app
  // tries is the number of requests one endpoint makes before its message is shown. The rate limit
  // and the server error are asked three times, the other cases once.
  const answers: [message: string, tries: number, reply: ModelReply][] = [
    ['rejected the API key', 1, { status: 401, body: {} }],
    ['insufficient credit', 1, { status: 402, body: {} }],
    ['configuration was rejected', 1, { status: 404, body: {} }],
    ['rate limit persisted', 3, { status: 429, body: {} }],
    ['server error after retries', 3, { status: 500, body: {} }],
    ['Could not reach', 1, { cutAfter: 20 }],
    [
      'does not match the review format. No changes were applied or automatic retry made. [INVALID_JSON]',
      1,
      'Well …',
    ],
    ['reached its length limit', 1, { content: '{"bodySchema":', finishReason: 'length' }],
    ['returned no text result', 1, { content: '' }],
    ['AI proposed no changes.', 1, '{"outcome":"no-change","confidence":"high"}'],
  ]
  const paths = answers.map((_, index) => `/r${index}`)
  await scan(project('faults', ...[...paths, '/s'].map((path) => takes('post', path))))
  const replies = answers.flatMap(([, tries, reply]) => Array.from({ length: tries }, () => reply))
  // The last reply never comes, which keeps /s under way until the review is stopped.
  await connectModel(page, model, notes, ...replies, { delayMs: Number.POSITIVE_INFINITY })
  await click(`Review selected (${paths.length + 1})`)

  // The ten endpoints use 1+1+1+3+3+1+1+1+1+1 = 14 replies. The request for the notes before them
  // and the unanswered one for /s after them make 16.
  await expect.poll(() => model.requests.length).toBe(replies.length + 2)
  const shown: (string | null)[] = []
  for (const path of paths) {
    await page.locator(`.kr-gap-review-navigator button::-p-text(${path})`).click()
    await page.waitForSelector(`.kr-gap-route > header ::-p-text(${path})`)
    shown.push(await page.$eval('.kr-gap-route .kr-notice', (notice) => notice.textContent))
  }
  expect(shown).toEqual(answers.map(([message]) => expect.stringContaining(message)))
  const asked = model.requests
    .slice(1)
    .map(({ body }) => JSON.parse(body.messages[1]!.content as string).operation)
  // Repeats stand directly after one another, for example POST /r3 three times before POST /r4, so
  // the endpoints go to the model one at a time.
  expect(asked).toEqual([
    ...answers.flatMap(([, tries], index) => Array(tries).fill(`POST /r${index}`)),
    'POST /s',
  ])

  await click('Stop AI review')
  await expect.poll(() => model.requests.at(-1)!.leftAt).toBeDefined()
  await page.waitForSelector('.kr-gap-review ::-p-text(Stopped · 10 / 11 processed)')
})

test('a document of somebody else opens no folder by itself, and stays JSON when it is confirmed', async () => {
  const { page } = app
  const root = project('private', takes('post', '/secrets'))
  const mark = { gaps: ['body-schema-unknown'], status: 'needs-review', source: { file: 'app.js', line: 3 } }
  const operation = { responses: { 204: { description: 'Done' } }, 'x-korrindal-scan-review': mark }
  const paths = { '/secrets': { post: operation } }
  const info = { title: 'Theirs', version: '1' }
  // The root is a real folder on this machine, yet it comes from an imported document, so the app
  // has to ask before it reads there. The four spaces show later whether a confirmation keeps the
  // layout.
  const theirs = JSON.stringify({ openapi: '3.2.0', info, paths, 'x-korrindal-scan': { root } }, null, 4)
  const store = await documentStoreOf(page)
  await store.call('importText', 'theirs.json', theirs)

  await page.evaluate(() => location.assign('#/docs'))
  await page.locator('.kr-docs-tool .kr-scan-badge').click()
  await page.waitForSelector('.kr-scan-issue h2')
  expect(await findings(page)).toEqual([])
  await click('Handler source')
  await page.waitForSelector('[role="alertdialog"] ::-p-text(Read this folder?)')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.kr-modal ::-p-text(The folder was not read.)')

  await page.locator('.kr-scan-issue label input').click()
  await click('Confirm manually')
  await page.waitForSelector('[aria-label^="Manually confirmed"]')
  const { documents } = await store.state()
  const confirmed = documents.at(-1)!.value
  // Takes back the two changes that a confirmation makes, the added time and the status. What is
  // left must be the imported text to the last character.
  expect(confirmed.replace(/,\s*"confirmedAt": "[^"]+"/, '').replace('"complete"', '"needs-review"')).toBe(
    theirs,
  )
})
