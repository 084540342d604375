/*
 * Asks the OAuth2 handlers as a page would, with local HTTP servers at the other end. Each test
 * opens its own window, host and authorization server, and a mock of openExternal plays the
 * browser: by default it fetches the authorization address and follows the redirects to the
 * callback. Tests swap that mock to refuse, to answer wrongly or to act in the middle of a
 * sign-in. What the servers recorded then shows which requests were really sent.
 */
import { createServer, get } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { oauthClient, startOAuthServer } from '../../../e2e/servers/oauth'
import type { OAuth2Request } from '../../bridge/services/oauth2'
import { listenLocally } from '../listen-locally'
import { hostForTests, windowOf } from '../test/host-for-tests'
import { answerCallback } from './callback-at-page'
import { serveOAuth2 } from './serve-oauth2'

/**
 * Must be called inside a running test, because it registers the server's shutdown with
 * onTestFinished.
 */
async function openWindow() {
  const server = await startOAuthServer()
  onTestFinished(server.close)
  const { host, shell } = hostForTests()
  serveOAuth2(host)
  // A browser in which the user is signed in already.
  shell.openExternal.mockImplementation(async (url: string) => (await fetch(url)).ok)
  const window = windowOf(host)
  const config: OAuth2Request = {
    ...oauthClient,
    authUrl: server.authUrl,
    tokenUrl: server.tokenUrl,
    callbackUrl: 'http://127.0.0.1:0/oauth/callback',
    useBrowser: true,
  }
  return {
    ...window,
    host,
    server,
    shell,
    config,
    // What a test passes wins over the common configuration, so it names only what differs.
    authorize: (more: OAuth2Request) => window.ask('oauth2:authorize', { ...config, ...more }),
  }
}

// The last column is the access token to expect, which repeats the grant type that was sent. For
// pkce that is authorization_code, as only its verifier sets it apart.
test.each([
  ['pkce', 'body', 'authorization_code'],
  ['authorization_code', 'basic', 'authorization_code'],
  ['password', 'basic', 'password'],
  ['client_credentials', 'body', 'client_credentials'],
] as const)(
  'the grant %s, the client named in the %s, gives a token',
  async (grantType, clientAuthentication, given) => {
    const { authorize, server } = await openWindow()
    // Read before the request, while expiresAt is counted from a later moment. A lifetime of 3600
    // seconds thus gives a difference of 3,600,000 ms or slightly more, never less.
    const before = Date.now()
    const token = await authorize({
      grantType,
      clientAuthentication,
      extraParameters: [
        { name: 'audience', value: 'pets', stage: 'token', in: 'body' },
        { name: 'X-Tenant', value: 'one', stage: 'token', in: 'header' },
        { name: 'later', value: 'yes', stage: 'refresh', in: 'body' },
      ],
    })
    expect(token).toMatchObject({ accessToken: given, tokenType: 'Bearer', refreshToken: 'renew' })
    expect(token.expiresAt! - before).toBeGreaterThanOrEqual(3_600_000)
    // Matching an array compares its length too, so this also proves that a single token request
    // was made.
    expect(server.requests).toMatchObject([{ headers: { 'x-tenant': 'one' }, fields: { audience: 'pets' } }])
    // Its stage is refresh, so extraParameters filters it out here.
    expect(server.requests[0]!.fields).not.toHaveProperty('later')
  },
)

test('a renewed token keeps the refresh token that the server does not repeat', async () => {
  const { ask, config } = await openWindow()
  const refresh = (refreshToken: string) => ask('oauth2:refresh', { config, refreshToken })
  expect(await refresh('renew')).toMatchObject({ accessToken: 'refresh_token', refreshToken: 'renew' })
  // tokenFrom passes this name on bare, even if a description came with it; the anchors in the
  // pattern hold it to that.
  await expect(refresh('old')).rejects.toThrow(/^Error: Token request failed: invalid_grant$/)
  // Refused by the handler itself, before anything is sent.
  await expect(refresh('')).rejects.toThrow('has no refresh token')
})

test('a server has its own address for renewals, and gives a new refresh token with each', async () => {
  const { ask, authorize, config, server } = await openWindow()
  const given: (string | null)[] = []
  const renewals = createServer(async (request, response) => {
    const refreshToken = new URLSearchParams(await text(request)).get('refresh_token')
    given.push(refreshToken)
    // The plus sign marks each generation, so the tokens show how often and from what they were
    // renewed.
    response.end(JSON.stringify({ access_token: 'renewed', refresh_token: `${refreshToken}+` }))
  })
  const refreshUrl = await listenLocally(renewals)
  onTestFinished(() => void renewals.close())
  const own = { ...config, grantType: 'password', refreshUrl } as const
  let { refreshToken } = await authorize(own)
  // Each round sends the token of the round before: renew brings renew+, and that brings renew++.
  // Had the old token won over the new one, the server would have been given renew twice.
  for (let times = 0; times < 2; times++)
    ({ refreshToken } = await ask('oauth2:refresh', { config: own, refreshToken: refreshToken! }))
  expect([refreshToken, given]).toEqual(['renew++', ['renew', 'renew+']])
  // This one request is the first grant; both renewals went to refreshUrl instead.
  expect(server.requests).toHaveLength(1)
})

test('a token address that points elsewhere gets no secret carried there', async () => {
  const heard: unknown[] = []
  const other = createServer((request, response) => {
    heard.push(request.url)
    response.end('{"access_token":"theirs"}')
  })
  const elsewhere = await listenLocally(other)
  // A 307 asks for the same method and body again, so a client that followed it would repeat the
  // secret at the other address.
  const moved = createServer((_, response) => response.writeHead(307, { location: elsewhere }).end())
  const tokenUrl = await listenLocally(moved)
  onTestFinished(() => void [other, moved].map((server) => server.close()))
  const { authorize } = await openWindow()
  // The redirect is taken as the answer itself. Its empty body has no token and no error, which
  // leaves only the status to report.
  await expect(authorize({ grantType: 'client_credentials', tokenUrl })).rejects.toThrow('HTTP 307')
  expect(heard).toEqual([])
})

test('a browser comes back to this machine alone, and a renewal that is under way is not called off', async () => {
  const { ask, authorize, config } = await openWindow()
  // isLoopback matches the whole name, so beginning with localhost is not enough. The last address
  // is on this machine but fails for its https.
  for (const callbackUrl of ['http://evil.test:0/', 'http://localhost.evil.test:0/', 'https://127.0.0.1:0/'])
    await expect(authorize({ grantType: 'pkce', callbackUrl })).rejects.toThrow('on this machine')
  let answer = () => {}
  const slow = createServer((_, response) => {
    answer = () => void response.end('{"access_token":"renewed"}')
  })
  const tokenUrl = await listenLocally(slow)
  onTestFinished(() => void slow.close())
  const renewed = ask('oauth2:refresh', { config: { ...config, tokenUrl }, refreshToken: 'renew' })
  // Still the placeholder, since no request can have arrived yet. Once the variable holds another
  // function, the renewal has reached the server, and the cancelling falls in its midst.
  const waiting = answer
  await expect.poll(() => answer).not.toBe(waiting)
  await ask('oauth2:cancel')
  answer()
  expect(await renewed, 'its token is used up').toMatchObject({ accessToken: 'renewed' })
})

test('a sign-in that comes to nothing says why, and frees its port', async () => {
  const { authorize, shell } = await openWindow()
  // Gives an address with a fixed port that was free a moment ago, by listening on it and closing
  // again.
  const openPort = async () => {
    const taken = createServer()
    const { port } = new URL(await listenLocally(taken))
    await new Promise((done) => taken.close(done))
    return `http://127.0.0.1:${port}/`
  }
  // All the cases share this port. With port 0 each would get a new one, and a server left open
  // would go unnoticed; here it would make the next sign-in fail to listen.
  const callbackUrl = await openPort()
  // Comes back with the right state, so that what fails is the answer and not the check of its
  // origin.
  const come = (answer: string) => async (url: string) => {
    const { searchParams } = new URL(url)
    return (await fetch(`${searchParams.get('redirect_uri')}?state=${searchParams.get('state')}&${answer}`))
      .ok
  }
  const silent = createServer(() => {})
  const page = createServer((_, response) => response.end('<!doctype html><title>Welcome</title>'))
  const [silentUrl, pageUrl] = await Promise.all([silent, page].map((server) => listenLocally(server)))
  onTestFinished(() => {
    for (const server of [silent, page]) {
      // Closing alone waits for connections in use, and the silent server never finishes a
      // response.
      server.closeAllConnections()
      server.close()
    }
  })
  // The first three fail before a token is asked for, the other two at the token address. A
  // description is preferred to the bare error name, and its plus signs are read as spaces.
  const cases: [(url: string) => Promise<boolean>, OAuth2Request, string][] = [
    [async () => false, {}, 'The system browser could not be opened.'],
    [come('error=access_denied&error_description=Ann+said+no.'), {}, 'Authorization failed: Ann said no.'],
    [come('error=access_denied'), {}, 'Authorization failed: access_denied'],
    [come('code=a'), { tokenUrl: pageUrl }, 'a web page came back in place of a token'],
    [come('code=a'), { tokenUrl: silentUrl, timeoutMs: 50 }, 'it timed out after 50 ms.'],
  ]
  // One after the other, as they could not hold the same port together.
  for (const [open, more, said] of cases) {
    shell.openExternal.mockImplementation(open)
    await expect(authorize({ grantType: 'pkce', callbackUrl, ...more })).rejects.toThrow(said)
  }
})

test('whatever else knocks at the callback is sent away', async () => {
  const { authorize, shell } = await openWindow()
  const answers: (number | undefined)[] = []
  shell.openExternal.mockImplementation(async (url: string) => {
    const { hostname, port, pathname } = new URL(new URL(url).searchParams.get('redirect_uri')!)
    // Also this machine, but no address that anybody was told.
    await expect(fetch(`http://127.0.0.2:${port}${pathname}`)).rejects.toThrow()
    // The first two would make new URL throw if parsed against a base. The server compares the
    // bare text before the "?", so they get a 404 like the others, as does a path that merely
    // begins with the right one.
    for (const path of ['//', '//[', '/favicon.ico', `${pathname}/more`])
      await new Promise<void>((done) => {
        // Sends the path just as it is written, with no address to be parsed first.
        get({ hostname, port, path }, ({ statusCode }) => done(void answers.push(statusCode)))
      })
    // The true answer comes last and must still be accepted after all the refusals.
    return (await fetch(url)).ok
  })
  expect(await authorize({ grantType: 'pkce' })).toMatchObject({ accessToken: 'authorization_code' })
  expect(answers).toEqual([404, 404, 404, 404])
})

test('an answer to another question does not end the sign-in', async () => {
  const { authorize, shell } = await openWindow()
  const answers: number[] = []
  shell.openExternal.mockImplementation(async (url: string) => {
    const callback = new URL(url).searchParams.get('redirect_uri')
    // One wrong state and two missing ones, all on the right path: hence 400 and not 404.
    for (const query of ['code=stolen&state=guessed', 'error=access_denied', ''])
      answers.push((await fetch(`${callback}?${query}`)).status)
    return (await fetch(url)).ok
  })
  expect(await authorize({ grantType: 'pkce' })).toMatchObject({ accessToken: 'authorization_code' })
  expect(answers).toEqual([400, 400, 400])
})

// Without a state the lookup gives null, which differs from the expected one just as a guessed
// state does.
test.each(['', '&state=guessed'])(
  'in a window of the application only the answer to its own question signs in: "%s"',
  async (state) => {
    const { authorize, shell, server } = await openWindow()
    const callbackUrl = 'https://app.example/back'
    // Returns at once in place of a window. The callback has no port 0, so no server is started
    // for it either.
    const signIn = async () => `${callbackUrl}?code=stolen${state}`
    Object.assign(shell, { signIn })
    const answer = authorize({ grantType: 'pkce', useBrowser: false, callbackUrl })
    await expect(answer).rejects.toThrow('does not belong to this sign-in')
    // The state is compared before the code is exchanged, so the stolen code never reached the
    // token address.
    expect(server.requests).toEqual([])
  },
)

test('what another page calls off or leaves is its own sign-in', async () => {
  const { host, authorize, shell } = await openWindow()
  // A second caller on the same host: cancelling picks flows by their caller, and leaving aborts
  // only that caller's own signal.
  const other = windowOf(host)
  // The handler awaits this call, so both happen while the first window's sign-in is under way.
  shell.openExternal.mockImplementation(async (url: string) => {
    await other.ask('oauth2:cancel')
    other.leave()
    return (await fetch(url)).ok
  })
  expect(await authorize({ grantType: 'pkce' })).toMatchObject({ accessToken: 'authorization_code' })
})

test('cancelling, leaving and a second sign-in end the first, and free its port', async () => {
  const { ask, authorize, shell, leave } = await openWindow()
  let callback = ''
  shell.openExternal.mockImplementation(async (url: string) => {
    callback = new URL(url).searchParams.get('redirect_uri')!
    // Claims success without visiting the address, which leaves the sign-in waiting for an answer
    // that never comes.
    return true
  })
  // The second sign-in stays open until the next round's replaces it, and its catch swallows that
  // rejection. Leaving has to be last: an aborted signal stays aborted, so this window could not
  // wait again.
  for (const end of [
    () => ask('oauth2:cancel'),
    () => authorize({ grantType: 'pkce' }).catch(() => {}),
    leave,
  ]) {
    callback = ''
    const waiting = authorize({ grantType: 'pkce' })
    // Attached before the end is brought about, so the rejection finds a handler. Leaving rejects
    // with the reason of the caller's own signal, not with the message for cancelling.
    const ended = expect(waiting).rejects.toThrow(
      end === leave ? /abort/i : /^Error: Authorization cancelled\.$/,
    )
    await expect.poll(() => callback).not.toBe('')
    // Kept apart because the second sign-in overwrites the variable with its own address.
    const first = callback
    void end()
    await ended
    // The rejection may arrive before the server has closed, so one look could come too early.
    await expect
      .poll(() =>
        fetch(first).then(
          () => 'answers',
          () => 'gone',
        ),
      )
      .toBe('gone')
  }
})

test.each([
  ['pkce', 'http://127.0.0.1:0/oauth/callback', 'authorization_code'],
  ['implicit', 'http://localhost:0/back', 'implicit'],
] as const)(
  'a browser on another machine comes back to the address of its page: %s',
  async (grantType, callbackUrl, given) => {
    const { host, config, shell } = await openWindow()
    // Plays the server of the page: what answerCallback does not claim is redirected to the root.
    const pages = createServer((request, response) => {
      if (!answerCallback(host, request, response)) response.writeHead(302, { location: '/' }).end()
    })
    const page = await listenLocally(pages)
    onTestFinished(() => void pages.close())
    shell.openExternal.mockImplementation(async (url: string) => {
      // Not followed, so that the address can be examined with its fragment first.
      const back = (await fetch(url, { redirect: 'manual' })).headers.get('location')!
      expect(new URL(back).port).toBe(new URL(page).port)
      // None carries the known state, so each gets 400 and the sign-in goes on waiting.
      for (const foreign of ['state=guessed', 'code=stolen', 'error=access_denied'])
        expect((await fetch(`${back.split(/[?#]/)[0]}?${foreign}`)).status, foreign).toBe(400)
      // A fragment is not sent along, so for the implicit grant the server sees no query and
      // answers with the script that moves it there.
      const answer = await fetch(back)
      // Neither the browser's files nor what it leads to may hold the code in its address.
      expect(['cache-control', 'referrer-policy'].map((name) => answer.headers.get(name))).toEqual([
        'no-store',
        'no-referrer',
      ])
      const first = await answer.text()
      if (back.includes('#')) {
        // As the page that comes does it.
        expect(first).toContain('location.hash')
        // Now the state and the token reach the server in the query, which ends the wait.
        await fetch(back.replace('#', '?'))
      }
      return true
    })
    // The page's address makes this caller one on another machine, so the sign-in waits at the
    // page's port and opens none of its own.
    const { ask } = windowOf(host, page)
    expect(await ask('oauth2:authorize', { ...config, grantType, callbackUrl })).toMatchObject({
      accessToken: given,
    })
    // For pkce this is the path just used: its entry is gone from comingBack, so the request is no
    // longer claimed and falls through to the redirect.
    expect((await fetch(`${page}/oauth/callback`, { redirect: 'manual' })).status).toBe(302)
  },
)
