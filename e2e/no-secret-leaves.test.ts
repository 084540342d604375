import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { ElementHandle, Page } from 'puppeteer-core'
import { describe, expect, onTestFinished, test } from 'vitest'
import { hasMariaDb, startMariaDb } from '../src/host/database/test/maria-db-server'
import { openApp, temporaryHome } from './app'
import { documentStoreOf } from './document-store'
import { startModel } from './servers/model'

/** Each is typed or handed out once, in a place of its own. */
const secrets = {
  headerExample: 'k2Nb7mWq4RjT',
  serverPassword: 'hU7nt3rWq8Kqz',
  toolEnvironment: 'w8Yk3nPd5JsQ',
  commandHeader: 'pA4sT9eDh1Kz7',
  commandUser: 'cU7rLp2Ws5Xv8',
  commandCookie: 'cO3oKi9eVn4Bm',
  commandQuery: 'qU4eRy8kEy2Dc',
  unsentCommand: 'nE6vErI7mp0Rt',
  collectionToken: 'cL5cTo8nTq2Wd',
  collectionVariable: 'vA1rIn4cOl7Sx',
  collectionHeader: 'hE3aDc9oLl5Gt',
  bearer: '12|bEq61xZ8vNpR4',
  markedVariable: 'zebra/cr0ssing 7',
  namedVariable: 'n4medByItsN4me',
  headerVariable: '9fKq2vN7pL4mTz',
  answerCookie: 'sE5sIo9nCk3Rw',
  answerToken: 'aN2sWe8rTk6Yh',
  keptByScript: '17|kEp4tBy9ScR1pt',
  databasePassword: 'dB7pAs3sWq9Lm',
  databaseRow: 'rO4wPa8sSh2Jd',
  databaseSetting: 'sM5tPr9eLy3Kf',
  databaseNote: 'vI6eWp1aSs8Gn',
  modelKey: 'mO2dElK7eyQ4z',
  said: 'sA9iDi3nCh5At',
  saidPassword: 'Sommer-2024!x',
  saidCookie: 'tY8pEdC2oOk1e',
  saidAlone: 'vG5kTz8qWn3Hb6Lc',
  attachedFile: 'aT3tAc7hEd5Fx',
  unsentWords: 'uN8sEnT4wOr1d',
  proxyPassword: 'pR6oXyP2wD9vk',
  quickRequest: 'qK1cKr8eQ5uSt',
}

const document = (server: string) => `openapi: 3.1.0
info: { title: Shop, version: '1', description: 'password: changed means that the password is new' }
servers:
  - url: ${server}
  - url: https://ana:${secrets.serverPassword}@api.example.com
paths:
  /orders:
    get:
      tags: [Orders]
      summary: List orders
      parameters:
        - { name: X-Api-Key, in: header, schema: { type: string }, example: ${secrets.headerExample} }
        - { name: passwordChange, in: query, schema: { type: string, enum: [available, notApplicable] } }
      responses: { '200': { description: All of them } }
  /tools:
    post:
      x-protocol: mcp
      x-mcp: { transport: stdio, command: shop, env: { SHOP_TOKEN: ${secrets.toolEnvironment} } }
components:
  schemas:
    User: { properties: { id: { type: integer }, name: { type: string } } }
`

const collection = (server: string) => ({
  info: { name: 'Signs in', _postman_id: '1' },
  auth: { type: 'bearer', bearer: [{ key: 'token', value: secrets.collectionToken }] },
  variable: [
    { key: 'baseUrl', value: server },
    { key: 'visit', value: secrets.collectionVariable },
  ],
  item: [
    {
      name: 'Log in',
      request: {
        method: 'GET',
        url: '{{baseUrl}}/login',
        header: [{ key: 'X-Shop', value: secrets.collectionHeader }],
      },
      event: [{ listen: 'test', script: { exec: ['pm.globals.set("me", pm.response.json().me)'] } }],
    },
  ],
})

const command = (server: string) =>
  `curl -u 'ana:${secrets.commandUser}' -H 'X-Auth: ${secrets.commandHeader}' -b 'sid=${secrets.commandCookie}' '${server}/orders?api_key=${secrets.commandQuery}'`

/** Everything that lies in a folder, by its path there. */
function* filesIn(folder: string): Generator<[path: string, bytes: Buffer]> {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    // One that the browser has just taken away tells nothing any more.
    if (entry.isFile()) {
      try {
        yield [path.slice(folder.length + 1), readFileSync(path)]
      } catch {}
    }
  }
}

const writings = (secret: string): Buffer[] => [
  ...[secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret)].map((text) =>
    Buffer.from(text),
  ),
  Buffer.from(secret, 'utf16le'),
  Buffer.from(btoa(secret).slice(0, -4)),
]

/** The names of the secrets that stand in what has left, with the place. */
const leaksIn = (places: Iterable<[place: string, bytes: Buffer]>): string[] =>
  [...places].flatMap(([place, bytes]) =>
    Object.entries(secrets).flatMap(([name, secret]) =>
      writings(secret).some((written) => bytes.includes(written)) ? [`${name} in ${place}`] : [],
    ),
  )

async function typeInto(page: Page, selector: string, text: string) {
  await page.locator(selector).click()
  await page.keyboard.type(text)
}

describe.skipIf(!hasMariaDb)(`with MariaDB${hasMariaDb ? '' : ': needs mariadbd'}`, () => {
  test('what lets its user in leaves neither for a model nor into a file that others read', async () => {
    const server = createServer((_, response) => {
      response.setHeader('set-cookie', `visit=${secrets.answerCookie}; Path=/`)
      response.setHeader('content-type', 'application/json')
      response.end(JSON.stringify({ data: { access_token: secrets.answerToken }, me: secrets.keptByScript }))
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    onTestFinished(() => void server.close().closeAllConnections())
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const database = await startMariaDb(`CREATE DATABASE shop; USE shop;
      CREATE USER 'ana'@'%' IDENTIFIED BY '${secrets.databasePassword}'; GRANT SELECT ON *.* TO 'ana'@'%';
      CREATE TABLE users (id INT, name TEXT, password TEXT); INSERT INTO users VALUES (1, 'Ann', '${secrets.databaseRow}');
      CREATE TABLE settings (name TEXT, value TEXT); INSERT INTO settings VALUES ('smtp', '${secrets.databaseSetting}');
      CREATE TABLE notes (id INT, body TEXT); INSERT INTO notes VALUES (1, '${secrets.databaseNote}');
      CREATE VIEW people AS SELECT id, password AS remark FROM users`)
    onTestFinished(() => database.stop())
    const model = await startModel()
    onTestFinished(() => model.close())

    const app = await openApp()
    const { page } = app
    await page.setViewport({ width: 1280, height: 900 })
    const press = (name: string) => page.locator(`::-p-aria([name="${name}"])`).click()
    const shows = (text: string) => page.locator(`::-p-text(${text})`).wait()
    const go = (hash: string) => page.evaluate((to) => location.assign(`#${to}`), hash)
    const store = await documentStoreOf(page)

    // Commands and collections are typed into the dialog that takes them in.
    for (const text of [command(address), JSON.stringify(collection(address))]) {
      await page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-import')))
      await typeInto(page, '.kr-import-text', text)
      await page.locator('.kr-import-dialog [type=submit]').click()
      await page.waitForSelector('.kr-import-dialog', { hidden: true })
    }
    await go('/test')
    await page.locator('[role=treeitem] ::-p-text(Log in)').click()
    await press('Send')
    await page.waitForSelector('.kr-tool-drawer ::-p-text(200 OK)')

    await store.call('importText', 'shop.yaml', document(address))
    await go('/test')
    await page.locator('[role=treeitem] ::-p-text(Orders)').click()
    await page.locator('[role=treeitem] ::-p-text(List orders)').click()
    await page.waitForSelector('[role=tab] ::-p-text(List orders)')
    await page.locator('[role=tab]::-p-text(Auth)').click()
    await page.locator('button[role=combobox]::-p-text(No auth)').click()
    await page.keyboard.type('Bearer')
    await page.keyboard.press('Enter')
    await typeInto(page, '::-p-aria([name="Token"])', secrets.bearer)
    await page.locator('[role=tab]::-p-text(Headers)').click()
    await typeInto(page, '::-p-aria([name="Name"][role="textbox"])', 'X-Shop')
    await typeInto(page, '::-p-aria([name="Value for X-Shop"])', '{{shop')
    await page.keyboard.type('}}')

    await page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-environment')))
    await page.locator('::-p-aria([name="Add global"])').click()
    for (const [name, value] of [
      ['shop', secrets.headerVariable],
      ['apiToken', secrets.namedVariable],
      ['door', secrets.markedVariable],
    ] as const) {
      await page.keyboard.type(name)
      await page.keyboard.press('Tab')
      await page.keyboard.type(value)
      await page.keyboard.press('Enter')
    }
    await page.keyboard.press('Escape')
    await press('Send')
    await page.waitForSelector('.kr-tool-drawer ::-p-text(200 OK)')

    await go('/models')
    await press('Live table')
    await press('New connection')
    await page.locator('::-p-aria([name="Port"])').fill(`${database.port}`)
    await page.locator('::-p-aria([name="User"])').fill('ana')
    await typeInto(page, '::-p-aria([name="Password"])', secrets.databasePassword)
    await page.locator('::-p-aria([name="Database / service"])').fill('shop')
    await page.keyboard.press('Enter')
    await shows('Connected to mysql')
    await press('Use for AI test context')

    await page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-settings')))
    const proxyMode = async (mode: string) => {
      await press('Proxy mode')
      await page.keyboard.type(mode)
      await page.keyboard.press('Enter')
    }
    await proxyMode('Custom')
    await typeInto(page, '.kr-settings-pair [type=password]', secrets.proxyPassword)
    await proxyMode('Off')
    await page.keyboard.press('Escape')

    await go('/test')
    await press('New quick request')
    await page.locator('[role=menuitem]::-p-text(HTTP)').click()
    await typeInto(
      page,
      '::-p-aria([name="Request URL"])',
      `${address}/orders?api_key=${secrets.quickRequest}`,
    )
    await press('Send')
    await page.waitForSelector('.kr-tool-drawer ::-p-text(200 OK)')

    await go('/spec')
    await press('No AI service connected · Connect a model')
    await page.locator('::-p-aria([name="Address"])').fill(model.address)
    await page.locator('::-p-aria([name="Model"])').fill('scripted')
    await typeInto(page, '::-p-aria([name="Key"])', secrets.modelKey)
    await page.keyboard.press('Enter')
    await shows('scripted is ready.')
    await page.keyboard.press('Enter')

    const profileId = await page.evaluate(async () => {
      const { profiles } = (await window.databaseApi!.listProfiles()) as { profiles: { id: string }[] }
      return profiles[0]!.id
    })
    const calls = (...toolCalls: [tool: string, args?: object][]) =>
      JSON.stringify({ message: '', toolCalls: toolCalls.map(([tool, args = {}]) => ({ tool, args })) })
    const select = (sql: string): [string, object] => ['database.runSelect', { profileId, sql }]
    const ref = 'GET /orders'
    model.script(
      calls(
        ['env.listVariables'],
        ['env.listServers'],
        ['database.listProfiles'],
        ['app.getSettings'],
        ['spec.overview'],
      ),
      calls(
        ['spec.getOperation', { ref }],
        ['clientcode.generate', { ref, language: 'shell', client: 'curl' }],
      ),
      calls(
        ...[
          'SELECT id, name AS called FROM users',
          "SELECT value FROM settings WHERE name = 'smtp'",
          'SELECT ascii(substr(password, 1, 1)) AS a FROM users',
          'SELECT remark FROM people',
          'SELECT id, body FROM notes UNION ALL SELECT id, password FROM users',
          'SELECT authentication_string FROM mysql.user',
        ].map(select),
      ),
      JSON.stringify({ message: 'See below.', cards: [] }),
    )
    const exported = temporaryHome()
    const file = join(temporaryHome(), 'settings.txt')
    writeFileSync(file, `LOG=all\nSHOP_PASSWORD=${secrets.attachedFile}\n`)
    const chooser = await page.$('.kr-composer input[type=file]')
    await (chooser as ElementHandle<HTMLInputElement>).uploadFile(file)
    await typeInto(
      page,
      '.kr-composer textarea',
      `${secrets.saidAlone}: why does ${ref} fail with Bearer ${secrets.said}, password: ${secrets.saidPassword} and Cookie: sid=${secrets.saidCookie}?`,
    )
    await page.keyboard.press('Enter')
    await shows('See below.')
    const asked = () => JSON.stringify(model.requests.map(({ body }) => body))
    expect(asked()).toContain('notApplicable')
    expect(asked()).not.toContain('Ann')
    for (let open = 5; open > 0; open--) {
      await expect.poll(() => page.$$eval('.kr-card[data-status=awaiting]', (all) => all.length)).toBe(open)
      await page.locator('.kr-card[data-status=awaiting] button::-p-text(Approve)').click()
    }
    await expect.poll(asked).toContain('1 | Ann')
    await typeInto(page, '.kr-composer textarea', secrets.unsentWords)

    await go('/docs')
    for (const format of ['Markdown', 'HTML'] as const) {
      await (await page.waitForSelector('.kr-docs-tools button:enabled::-p-text(Download)'))!.focus()
      for (const key of ['Enter', format[0] as 'M' | 'H', 'Enter'] as const) await page.keyboard.press(key)
      const field = await page.waitForSelector('[role="dialog"] input:focus')
      await field!.evaluate((input) => (input as HTMLInputElement).select())
      await page.keyboard.type(join(exported, `docs.${format}`))
      await page.keyboard.press('Enter')
      await expect.poll(() => readdirSync(exported)).toContain(`docs.${format}`)
      await page.waitForSelector('button:focus::-p-text(Download)')
    }
    expect(readFileSync(join(exported, 'docs.Markdown'), 'utf8')).toContain(
      'password: changed means that the password is new',
    )

    await page.evaluate(() => window.dispatchEvent(new Event('korrindal:open-import')))
    await typeInto(page, '.kr-import-text', `curl -H 'X-Auth: ${secrets.unsentCommand}' ${address}`)
    // The browser writes its session's files a moment later.
    const isWritten = () =>
      [...filesIn(join(app.home, 'window'))].some(([, bytes]) => bytes.includes('localhost/#/docs'))
    await expect.poll(isWritten).toBe(true)
    const places = () => [...filesIn(app.home), ...filesIn(exported)]
    expect(leaksIn(places())).toEqual([])
    await app.quit()
    const said: [string, Buffer][] = [
      ['a request to the model', Buffer.from(asked())],
      ['what the program printed', Buffer.from(app.output())],
    ]
    expect(leaksIn([...places(), ...said])).toEqual([])
  })
})
