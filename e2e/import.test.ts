/*
 * Drives the running app through its import dialog with pasted text, chosen files and addresses,
 * and through a drop on the window, then reads the outcome from the page and from the document
 * store. The tests share one app, whose page keeps documents, dialogs and view from one test to
 * the next, so they have to run in order and wait until a dialog is gone before going on. Where a
 * remote side is needed, a local HTTP or HTTPS server plays it and stops when its test finishes.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { largeDocument } from '../bench/large-document'
import { type App, openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'

const home = temporaryHome()
let app: App
let store: Awaited<ReturnType<typeof documentStoreOf>>
beforeAll(async () => {
  app = await openApp({ home })
  store = await documentStoreOf(app.page)
})
afterAll(() => app.quit())

const press = (label: string) => app.page.locator(`::-p-aria([name="${label}"])`).click()
/**
 * Waits until the element exists, so it can follow an action directly. The text comes from
 * `textContent`, which joins neighbouring elements without a space; several expected strings below
 * run together for that reason.
 */
const textOf = async (selector: string) => {
  const element = await app.page.waitForSelector(selector)
  return element!.evaluate((found) => found.textContent)
}
const openDialog = () => app.page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-import')))
/**
 * Gives undefined when no document has the active id, hence the `!` or `?.` where it is called.
 */
const activeDocument = async () => {
  const { documents, activeId } = await store.state()
  return documents.find(({ id }) => id === activeId)
}

async function paste(page: Page, text: string) {
  // Where the keyboard is when the dialog opens: at the first way in.
  const focused = await page.waitForSelector('.kr-import-dialog :focus')
  // The event carries its own `DataTransfer`, so the clipboard of the machine is neither read nor
  // changed. It has to bubble to reach a listener above the focused element.
  await focused!.evaluate((element, pasted) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text', pasted)
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }, text)
}

test('pasted curl commands become a document', async () => {
  await openDialog()
  await paste(app.page, `# note\nexport TOKEN=x\ncurl -X POST https://api.example.com/pets -d '{"a":1}'`)
  expect(await textOf('.kr-import-notice strong')).toBe('Imported cURL Requests.yaml')
  // The `s` flag lets `.` cross line breaks, so any keys may stand between the version and the
  // path. A null path with `dirty` set means that the document exists in the app alone and is not
  // saved yet.
  expect(await activeDocument()).toMatchObject({
    name: 'cURL Requests.yaml',
    path: null,
    dirty: true,
    value: expect.stringMatching(/^openapi: 3\.2\.0\n.*\n {2}\/pets:\n {4}post:\n/s),
  })
})

test('requests of a collection sign in as they did before, with its scripts and variables', async () => {
  const seen: string[] = []
  const url = await serve(({ url: path, headers }, response) => {
    // A request without the header is recorded with the word "undefined", and the expectation for
    // `/login` counts on that.
    seen.push(`${path} ${headers.authorization}`)
    response.setHeader('content-type', 'application/json').end('{"token": "t1"}')
  })
  const exec = ['pm.collectionVariables.set("token", pm.response.json().token)']
  // The first request opts out of signing in with `noauth`. The second names no auth of its own
  // and so takes the bearer token of the collection.
  const item = [
    {
      name: 'Log in',
      request: { method: 'GET', url: '{{baseUrl}}/login', auth: { type: 'noauth' } },
      event: [{ listen: 'test', script: { exec } }],
    },
    { name: 'List all', request: { method: 'GET', url: '{{baseUrl}}/all' } },
  ]
  const auth = { type: 'bearer', bearer: [{ key: 'token', value: '{{token}}' }] }
  // `token` starts without a value. The script of "Log in" fills it from the answer, so "List all"
  // sends `Bearer t1`.
  const variable = [{ key: 'baseUrl', value: url }, { key: 'token' }]
  await openDialog()
  await paste(
    app.page,
    JSON.stringify({ info: { name: 'Signs in', _postman_id: '1' }, auth, variable, item }),
  )
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  await app.page.evaluate(() => location.assign('#/test'))
  // The order matters: "List all" has no token to send until "Log in" has been answered and its
  // script has run.
  for (const name of ['Log in', 'List all']) {
    await app.page.locator(`[role=treeitem] ::-p-text(${name})`).click()
    await app.page.waitForSelector(`[role=tab] ::-p-text(${name})`)
    await press('Send')
    await app.page.waitForSelector('.kr-tool-drawer ::-p-text(200 OK)')
    // Its scripts run after the answer has come.
    await app.page.locator('::-p-aria([name="Send"][role="button"])').wait()
  }
  expect(seen).toEqual(['/login undefined', '/all Bearer t1'])
  await app.page.evaluate(() => location.assign('#/spec'))
})

test('an environment of Postman joins the others', async () => {
  const values = [{ key: 'baseUrl', value: 'https://staging.example.com' }]
  await openDialog()
  await paste(app.page, JSON.stringify({ name: 'Staging', _postman_variable_scope: 'environment', values }))
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  await app.page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-environment')))
  expect(await textOf('.kr-environment-item')).toContain('Staginghttps://staging.example.com')
  // The panel is closed, and seen to be gone, because the next test uses the same page.
  await app.page.keyboard.press('Escape')
  await app.page.waitForSelector('.kr-environment-panel', { hidden: true })
})

/**
 * A line of the description begins with `curl`, as a pasted command would, yet the whole is an
 * OpenAPI document and has to be taken as one.
 */
const described = `openapi: 3.1.0
info:
  title: T
  version: "1"
  description: |
    Try
    curl /pets
paths: {}
`

test.each([
  ['that shows curl commands', 'described.yaml', described],
  ['of 13 MB', 'large.json', largeDocument()],
  [
    'of 6 MB whose keys are sorted',
    'sorted.json',
    JSON.stringify({
      info: { description: 'x'.repeat(6e6), title: 'T', version: '1' },
      openapi: '3.1.0',
      paths: {},
    }),
  ],
])('a document %s opens where it lies', async (_, name, text) => {
  const path = join(home, name)
  writeFileSync(path, text)
  await openDialog()
  const picker = await app.page.waitForSelector('.kr-import-file input')
  await (picker as import('puppeteer-core').ElementHandle<HTMLInputElement>).uploadFile(path)
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  // The text is taken out and compared as a boolean, so that a failure does not print megabytes of
  // difference.
  const { value, ...document } = (await activeDocument())!
  expect(document).toMatchObject({ path, dirty: false })
  expect(value === text).toBe(true)
  // Each case removes its document, so the large ones do not stay in the shared store.
  await store.call('remove', document.id)
})

/**
 * Starts a server on the loopback address and returns its base address without a slash at the end.
 * It has to be called while a test runs, since it registers its own end with `onTestFinished`.
 */
async function serve(answer: RequestListener, secure = false): Promise<string> {
  const fixture = (name: string) =>
    readFileSync(resolve(import.meta.dirname, '../src/host/protocol/fixtures', name))
  const server = secure
    ? createSecureServer({ key: fixture('key.pem'), cert: fixture('certificate.pem') }, answer)
    : createServer(answer)
  // Port 0 lets the system pick a free port. The number is known only once the server listens, so
  // the address is read after this wait.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => {
    // `close` alone waits for requests still under way, and one that is never answered, such as
    // `/silent`, would hold it open.
    server.closeAllConnections()
    server.close()
  })
  return `${secure ? 'https' : 'http'}://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('an address that gives no document says why', async () => {
  // The path includes the query, which is why `/good/?a=b` is compared as a whole. `/silent`
  // matches no branch and is left without an answer.
  const url = await serve(({ url: path }, response) => {
    if (path === '/moved') response.writeHead(302, { Location: '/there.yaml' }).end()
    else if (path === '/large') response.end('x'.repeat(6_000_000))
    else if (path === '/good/?a=b')
      response.end('swagger: "2.0"\ninfo: {title: T, version: "1"}\npaths: {}\n')
    else if (path !== '/silent') response.writeHead(404).end()
  })
  await openDialog()
  await press('Open from URL')
  const field = app.page.locator('.kr-import-url input')
  const attempt = async (address: string) => {
    await field.fill(address)
    await press('Open')
    return textOf('.kr-import-error')
  }
  expect(await attempt('ftp://example.com/a.yaml')).toBe('Use an HTTP or HTTPS URL.')
  // The redirect is reported, not followed. Its relative `Location` is resolved first:
  // `/there.yaml` appears with the address of the server before it.
  expect(await attempt(`${url}/moved`)).toBe(
    `Request failed · HTTP 302This address leads to ${url}/there.yaml. Open that address instead.`,
  )
  expect(await attempt(`${url}/nothing`)).toBe(
    'Request failed · HTTP 404There is no file at this address. Check it for typing mistakes.',
  )
  // The limit holds for addresses: six million characters are refused here, while a file of 13 MB
  // opens from disk above.
  expect(await attempt(`${url}/large`)).toContain('File is too large to import.')
  expect(await attempt(await serve((_, response) => response.end(), true))).toContain(
    'Certificate verification failed.',
  )
  expect(await attempt('http://127.0.0.1:1/')).toContain('Connection refused.')
  // Shortens the wait of 15 seconds to 300 milliseconds. Timers with another delay pass through
  // unchanged, and the first one of exactly 15,000 puts the usual function back. If the page
  // waited for another time, the replacement would stay and the test would take the full delay.
  await app.page.evaluate(() => {
    const usual = window.setTimeout
    window.setTimeout = ((run: () => void, delay?: number) => {
      if (delay !== 15_000) return usual(run, delay)
      window.setTimeout = usual
      return usual(run, 300)
    }) as typeof usual
  })
  expect(await attempt(`${url}/silent`)).toBe('Request timed outThe server did not answer within 15 seconds.')
  await press('Close')
  // Without this wait, `paste` could find the focus in the dialog that is just closing.
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  await openDialog()
  await paste(app.page, `${url}/good/?a=b`)
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  // The address ends in a slash before its query and so offers no file name; the document is
  // called `import.yaml`. Its Swagger 2.0 text arrives converted to OpenAPI 3.2.0.
  expect(await activeDocument()).toMatchObject({
    name: 'import.yaml',
    value: expect.stringContaining('openapi: 3.2.0'),
  })
})

test('a document from an address brings the files beside it, and knows its server', async () => {
  // References are resolved from the file they stand in: `../schemas/pet.yaml` in
  // `/v1/paths/pets.yaml` leads to `/v1/schemas/pet.yaml`. Nothing is served for `lost.yaml`, so
  // that request gets a 404.
  const files: Record<string, string> = {
    '/v1/openapi.yaml': `# Ours
openapi: 3.1.0
info: {title: Parts, version: '1'}
servers: [{url: /api}]
paths:
  /pets: {$ref: './paths/pets.yaml'}
  /lost: {$ref: './paths/lost.yaml'}
`,
    '/v1/paths/pets.yaml': `get:
  summary: All pets
  responses:
    '200':
      description: ok
      content: {application/json: {schema: {$ref: '../schemas/pet.yaml'}}}
`,
    '/v1/schemas/pet.yaml': '# A beast\ntype: object\nproperties: {chip: {type: string}}\n',
  }
  const url = await serve(({ url: path = '' }, response) => {
    if (files[path]) response.end(files[path])
    else response.writeHead(404).end()
  })
  await openDialog()
  await paste(app.page, `${url}/v1/openapi.yaml`)
  await app.page.waitForSelector('.kr-import-dialog', { hidden: true })
  // The notice has to tell both the comment of the schema file and the file that could not be
  // fetched.
  expect(await textOf('.kr-import-notice details')).toMatch(/# A beast.*v1\/paths\/lost\.yaml/s)
  // The server was written as `/api`, which means nothing away from its origin, so it is expected
  // with the full address. The quotes around it are optional.
  expect((await activeDocument())!.value).toMatch(RegExp(`^# Ours\n.*url: ['"]?${url}/api`, 's'))
  await app.page.evaluate(() => location.assign('#/test'))
  await app.page.locator('[role=treeitem] ::-p-text(All pets)').click()
  await app.page.waitForSelector('[role=tab] ::-p-text(All pets)')
})

test('a file that changed where its user did is settled side by side, either way', async () => {
  // Long enough for the difference to lie out of view at first.
  const notes = '# note\n'.repeat(50)
  const spec = (title: string) =>
    `${notes}openapi: 3.2.0\ninfo:\n  title: ${title}\n  version: 1.0.0\npaths: {}\n${notes}`
  const paths = ['one.yaml', 'two.yaml'].map((name) => join(home, name))
  for (const path of paths) writeFileSync(path, spec('Pets'))
  await app.page.evaluate(() => {
    location.hash = '#/spec'
  })
  await app.page.waitForSelector('.kr-file-list')
  await store.call('openPaths', paths)
  const documentAt = async (path: string) =>
    (await store.state()).documents.find((document) => document.path === path)!
  // Both documents are edited before either file is written again. That leaves "Dogs" in the app
  // and "Cats" on disk, with "Pets" as the common origin of the two.
  for (const path of paths) await store.call('update', (await documentAt(path)).id, spec('Dogs'))
  const mine = (await documentAt(paths[0]!)).value
  for (const path of paths) writeFileSync(path, spec('Cats'))

  // Monaco renders the lines in view only, so finding both titles in the text shows that the
  // editor has scrolled past the 50 lines of notes to the difference.
  await app.page.waitForFunction(() => {
    const diff = document.querySelector('.kr-compared-texts .monaco-diff-editor')
    return diff && diff.clientHeight > 100 && /Dogs.*Cats|Cats.*Dogs/s.test(diff.textContent)
  })
  await app.page.keyboard.press('Escape')
  // Escape settles nothing: the conflict is still in the store. Which of the two files comes first
  // is not assumed but read from there.
  const shown = (await store.state()).conflicts[0]!.path
  const other = paths.find((path) => path !== shown)!
  await press('Keep my edits')
  // The second button must not be pressed before the dialog names the other file, or it would
  // settle the wrong conflict.
  await app.page.waitForFunction(
    (path) => document.querySelector('.kr-modal-description')?.textContent === path,
    {},
    other,
  )
  await press('Load disk version')
  await app.page.waitForSelector('.kr-compared-texts', { hidden: true })
  expect(await documentAt(shown)).toMatchObject({ value: mine, dirty: true })
  expect(await documentAt(other)).toMatchObject({ value: spec('Cats'), dirty: false })
  // Once settled, the kept edits can be saved over the version on disk.
  expect(await store.call('save', (await documentAt(shown)).id)).toBe(true)
  expect(readFileSync(shown, 'utf8')).toBe(mine)
})

test('a document dropped on the window is imported, one with a fault as it is', async () => {
  // `nowhere` is no valid place for a parameter. The text therefore stays Swagger 2.0, letter for
  // letter, while the faultless one above was converted.
  const faulty = `swagger: '2.0'
info: {title: Pets, version: '1'}
paths:
  /pets:
    get:
      parameters: [{name: limit, in: nowhere, type: string}]
      responses: {'200': {description: ok}}
`
  await app.page.evaluate((text) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([text], 'pets.yaml'))
    document.body.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  }, faulty)
  await expect.poll(async () => (await activeDocument())?.value).toBe(faulty)
})
