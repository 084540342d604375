/*
 * Walks through GraphQL, WebSocket, gRPC and MCP requests in the app against servers started for
 * each test, and checks what the page shows of their answers. Before each test a new specification
 * is made and the test view opened, so none builds on the requests of another. The helpers find
 * controls by accessible name and role and read editors by their visible lines. The last test
 * needs no server: it saves a message into the specification and looks for secrets there.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { documentStoreOf } from './document-store'
import { requestAction } from './request-action'
import { startGraphqlServer } from './servers/graphql'
import { startGrpcServer } from './servers/grpc'
import { mcpProgram, startMcpServer } from './servers/mcp'
import { startWebSocketServer } from './servers/websocket'
import { sharedApp } from './shared-app'

const app = sharedApp('/spec')

const click = (name: string, role = 'button') =>
  app.page.locator(`::-p-aria([name="${name}"][role="${role}"])`).click()

async function chord(...keys: ('Control' | 'a' | 'z')[]) {
  // Pressed in the given order and let go in reverse, so that `Control` is still held while the
  // letter goes down and up.
  for (const key of keys) await app.page.keyboard.down(key)
  for (const key of keys.toReversed()) await app.page.keyboard.up(key)
}

/** Types into an editor in place of what stands there. */
async function write(selector: string, text: string) {
  await app.page.locator(selector).click()
  await chord('Control', 'a')
  await app.page.keyboard.press('Backspace')
  // Puts the text in as one piece instead of pressing a key for each character.
  await app.page.keyboard.sendCharacter(text)
}
const message = '.kr-message-editor .view-lines'

async function openRequest(protocol: string, address: string) {
  await click('New quick request')
  await click(protocol, 'menuitem')
  await write('::-p-aria([name="Request URL"][role="textbox"])', address)
}

/** Waits until a text editor in this part of the page shows a text. */
const shows = (part: string, text: string) =>
  app.page.waitForFunction(
    (selector, wanted) =>
      [...document.querySelectorAll(`${selector} .view-lines`)].some((lines) =>
        lines.textContent!.replaceAll('\u00a0', ' ').includes(wanted),
      ),
    {},
    part,
    text,
  )
/**
 * Looks at the response only. The WebSocket test sends `hello` and gets `hello` back, so the text
 * in the request's own editor would otherwise pass for the answer.
 */
const answers = (text: string) => shows('[aria-label="Response"]', text)

beforeEach(async () => {
  await click('New specification')
  // `Enter` goes to whatever has the focus, so the name field must have it first.
  await app.page.waitForSelector('.kr-modal input:focus')
  await app.page.keyboard.press('Enter')
  await click('Test')
  // The explorer beside the document says so, too, until Test has loaded.
  await app.page.waitForSelector('.kr-tool-drawer ::-p-text(No items)')
})

test('a GraphQL query is ticked together, sent and answered', async () => {
  const server = await startGraphqlServer({ needsToken: false })
  onTestFinished(server.close)
  await openRequest('GRAPHQL', server.endpoint)
  await click('Fetch query schema')
  await click('user', 'checkbox')
  await app.page.locator('::-p-aria([name="id"][role="textbox"])').fill('42')
  await click('posts', 'checkbox')
  await app.page.locator('::-p-aria([name="first"][role="spinbutton"])').fill('2')
  await click('title', 'checkbox')
  // The number reaches the variables under a name made from its path through `user` and `posts`.
  // Waiting for it keeps the request from leaving without it.
  await shows('[aria-label="GraphQL variables"]', '"user_1_posts_first":')
  await click('Send')
  await answers('"title": "Post 2"')

  await click('pets', 'checkbox')
  await click('name', 'checkbox')
  const alias = app.page.locator('::-p-aria([name="Alias for user"])')
  // `pets` is ticked as a root field already, so with this alias two different fields would claim
  // the same key in the answer, which GraphQL forbids.
  await alias.fill('pets')
  await app.page.waitForSelector('.kr-query-output ::-p-text(Fields "pets" conflict)')
  // A GraphQL name must not begin with a digit.
  await alias.fill('1st')
  await app.page.waitForSelector('[aria-invalid="true"]::-p-aria([name="Alias for user"])')
})

test('one of two queries is chosen to run, and what a click takes away comes back', async () => {
  const server = await startGraphqlServer({ needsToken: false })
  onTestFinished(server.close)
  await openRequest('GRAPHQL', server.endpoint)
  // With two operations in one text, the server has to be told which one to run. Only `Two` asks
  // for a user, so `User 7` shows that the choice went along.
  const two = 'query One { pets { id } } query Two { user(id: 7) { name } }'
  await write('.kr-query-output .view-lines', two)
  await app.page.select('::-p-aria([name="Operation to run"])', 'Two')
  await click('Send')
  await answers('"name": "User 7"')
  await click('Clear structure')
  await app.page.waitForSelector('.kr-query-output ::-p-text(Add at least one root field)')
  await chord('Control', 'z')
  // The first 20 characters, `query One { pets { i`, are enough to tell that undoing brought the
  // query back.
  await shows('.kr-query-output', two.slice(0, 20))
})

test('a WebSocket answers the message that was sent, and tells the news', async () => {
  const server = await startWebSocketServer()
  onTestFinished(server.close)
  await openRequest('WEBSOCKET', server.url)
  await write(message, 'hello')
  await click('Connect')
  await click('Send message')
  await answers('hello')
  // Comes from the server unasked, not as the reply to a message, and is looked for in the session
  // log.
  server.sendToAll('news')
  await click('Session log', 'tab')
  await answers('news')
  await click('Disconnect')
  await app.page.waitForSelector('::-p-text(Closed)')
})

test('a gRPC method is found and called, once or message by message', async () => {
  const server = await startGrpcServer()
  onTestFinished(server.close)
  const choose = async (method: string) => {
    // `:enabled` waits until the method button can be used, as a click before that would open no
    // menu.
    await app.page.locator('.kr-grpc-method:enabled').click()
    await app.page.locator(`::-p-aria([role="menuitem"]) ::-p-text(${method})`).click()
  }
  await openRequest('GRPC', server.address)
  await choose('Use server reflection')
  // Reflection leads straight to a list of methods, so this one is clicked without opening the
  // menu through `choose` again.
  await app.page.locator('::-p-aria([role="menuitem"]) ::-p-text(GetPet)').click()
  await write(message, '{"name": "Tom"}')
  await click('Invoke')
  await answers('"petName": "Tom"')
  // Here the call is opened first and messages follow one by one. `Finish sending` ends the
  // sending side, after which the page reports the end of the stream.
  await choose('Chat')
  await write(message, '{"petName": "Kim"}')
  await click('Stream')
  await click('Send message')
  await answers('"petName": "Kim too"')
  await click('Finish sending')
  await app.page.waitForSelector('::-p-text(Stream finished)')
})

test('an MCP server is asked over HTTP, or started when the user allows its program', async () => {
  const server = await startMcpServer()
  onTestFinished(server.close)
  // Permits a single program, the Node that runs this test, with no environment variables or
  // working directories besides. The same path is chosen as the command further down.
  const policy = { enabled: true, allowCommands: [process.execPath], allowEnv: [], allowCwdRoots: [] }
  writeFileSync(join(app.home, 'stdio-policy.json'), JSON.stringify(policy))
  await openRequest('MCP', server.endpoint)
  await click('Discover capabilities')
  await app.page.locator('::-p-text(Says it again.)').click()
  await click('Connect')
  await click('Send request')
  // What the server tells meanwhile comes before it.
  await app.page.waitForSelector(`::-p-xpath(//*[contains(text(), '"id":1,"result"')])`)
  await click('Disconnect')

  await click('Protocol: HTTP')
  await app.page.locator('.kr-menu-row ::-p-text(STDIO)').click()
  await click('Command', 'combobox')
  await click(process.execPath, 'option')
  await app.page.locator('.kr-stdio textarea').fill(mcpProgram)
  await click('Connect')
  await click('Send request')
  await answers('"text": ""')
  await click('Disconnect')
})

test('a message joins the specification, and so does its next version, but never its password', async () => {
  const documents = await documentStoreOf(app.page)
  // Asks the store anew on each call, so polling it sees later changes.
  const text = async () => (await documents.state()).documents[0]!.value
  // Nothing is sent to this address; the message is only saved. Each secret in this test starts
  // with `hush`, so one search at the end covers the address, both passwords and the recipient.
  await openRequest('WEBSOCKET', 'ws://127.0.0.1:9/live?token=hush1')
  await write(message, '{"hello": 1, "password": "hush2", "to": "hush-hush"}')
  await requestAction(app.page, 'Save to spec')
  await app.page.waitForSelector('.kr-modal input:focus')
  // Only its user can tell that this is a secret.
  await click('hush-hush')
  await click('Save to specification')
  await expect.poll(text).toContain('"password": "{{password}}"')

  await write(message, '{"hello": 2, "password": "hush3", "to": "hush-hush"}')
  await requestAction(app.page, 'Update spec…')
  await app.page.waitForSelector('.kr-modal ::-p-text(Update what is sent)')
  await app.page.locator('.kr-modal [type=submit]').click()
  await expect.poll(text).toContain('"hello": 2')
  // The second save was given no hint about `hush-hush`, so the first one's choice has to hold for
  // it as well.
  expect(await text()).not.toContain('hush')
  // Only the specification gets the placeholder; the editor keeps the password as typed.
  await shows('.kr-message-editor', 'hush3')
})
