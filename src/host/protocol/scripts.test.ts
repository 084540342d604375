/*
 * Runs scripts before and after requests to small local servers and checks what comes of them: the
 * variables they leave, the assertions and console lines they report, and the request that goes
 * out. Most tests open a protocol on the shared engine, start a server, send with scripts, and
 * read answer.result.scripts next to the response or answer.error. Where the server echoes, its
 * JSON tells what arrived. One test drives a ScriptProcess directly, because there it can choose
 * the patience itself.
 */
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { ScriptProcess } from './engine/script-process'
import { builtEngine, useEngine } from './test/engine-for-tests'
import { homeFor, openProtocol } from './test/open-protocol'
import { echo, fixture, serve } from './test/servers'

const engine = useEngine()

test('a request of a script has its variables and its type, and its failure says why', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const answer = await send(url, {
    variables: { host: url, word: 'a "b"' },
    scripts: {
      before: `
        pm.environment.set("step", "s 1")
        const body = { mode: "raw", raw: '{"a": 1}', options: { raw: { language: "json" } } }
        const header = { "X-Word": "{{word}}" }
        const { method, url, headers } = (await pm.sendRequest({ url: "{{host}}/{{step}}", method: "POST", header, body })).json()
        console.log(method, url, headers["content-type"], headers["x-word"])
        await new Promise((done) => pm.sendRequest("http://127.0.0.1:1/", (error) => done(console.log(String(error), error.code))))
        await pm.sendRequest("http://127.0.0.1:1/").catch((error) => console.log(String(error), error.code))`,
      after: '',
    },
  })
  const { console: said = [] } = answer.result.scripts ?? {}
  // The step was set by the script just before and has a blank, which the path needs as %20. The
  // quotes of the word go into the header as they are. The content type follows from the language
  // of the raw body, as the script names none.
  expect(said[0]?.messages).toEqual(['POST', '/s%201', 'application/json', 'a "b"'])
  // The connection to port 1 is expected to be refused. The callback and the promise have to tell
  // the same failure, so the third line is held against the second.
  expect(said[1]?.messages).toEqual([expect.stringMatching(/^Error: .*127\.0\.0\.1/), 'ECONNREFUSED'])
  expect(said[2]?.messages).toEqual(said[1]?.messages)
})

test('secrets that were made for other documents are not for the eyes of this one', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const variables = { tenant: 'acme', key: 's3cret-of-others' }
  // Repeats the name and value of key but leaves tenant out, so one variable has to vanish from
  // the script's sight and the other has to stay.
  const foreign = [{ id: '1', name: 'key', value: variables.key }]
  const { scripts } = (
    await send(url, {
      variables,
      home: homeFor('shop', { origins: [url], foreign }),
      scripts: {
        before: `const all = pm.environment.toObject()
          console.log(Object.keys(all).join(), pm.variables.replaceIn('{{' + 'key}}'))
          pm.environment.set('tenant', 'new')`,
        after: '',
      },
    })
  ).result
  // For the script there is no such variable, so its placeholder comes back as it was.
  expect(scripts!.console[0]!.messages).toEqual(['tenant', '{{key}}'])
  // What goes back is more than the script has seen: key stands next to the changed tenant.
  // Without it, whoever stores this environment would lose the value.
  expect(scripts!.prerequest[0]!.environment, 'its user still has it').toEqual({
    ...variables,
    tenant: 'new',
  })
})

test('scripts see and change variables, and leave all others alone', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const answer = await send(url, {
    variables: { token: 'abc', keep: '1', old: 'x' },
    globals: { g: 'yes' },
    values: { header: { 'X-T': '{{token}}', 'X-Trace': '{{traceId}}' } },
    requestName: 'List pets',
    environmentName: 'Staging',
    scripts: {
      before: `pm.environment.set("traceId", pm.variables.replaceIn("{{$guid}}"))
        pm.environment.unset("old")`,
      after: `pm.test("Status code is 200", function () { pm.response.to.have.status(200) })
        pm.test("names", () => pm.expect([pm.info.requestName, pm.environment.name, pm.info.iteration]).to.eql(["List pets", "Staging", 0]))
        pm.test("the token arrived", () => pm.expect(pm.response.json().headers["x-t"]).to.equal("abc"))`,
    },
  })
  const { response, scripts } = answer.result
  // old is gone because the script unset it, and traceId is there though no scope had it at the
  // start.
  const environment = { token: 'abc', keep: '1', traceId: expect.stringMatching(/^[\da-f-]{36}$/) }
  // Both events report the same scopes, so what the first script has set is there for the second.
  // Scopes that nobody has filled are empty objects, not missing ones.
  const scopes = { environment, globals: { g: 'yes' }, collection: {}, local: {} }
  expect(scripts).toEqual({
    passed: true,
    prerequest: [{ target: 'prerequest', ...scopes }],
    test: [{ target: 'test', ...scopes }],
    assertions: [
      { name: 'Status code is 200', passed: true, skipped: false },
      { name: 'names', passed: true, skipped: false },
      { name: 'the token arrived', passed: true, skipped: false },
    ],
    console: [],
  })
  // The header was given as {{traceId}} when there was no such variable yet. That it arrives with
  // the script's value shows that variables are filled in after the script has run.
  expect(JSON.parse(response!.body).headers).toMatchObject({
    'x-t': 'abc',
    'x-trace': scripts!.test[0]!.environment!.traceId,
  })
})

test('the narrowest scope wins, and an unknown name keeps the request at home', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  // Each name is there to be won by another scope: a has only the global one, b goes to the
  // collection, c to the environment, baseUrl to the option of that name although the environment
  // has it too, and e to the local variables.
  const scopes = {
    globals: { a: 'global', b: 'global', c: 'global', baseUrl: 'global', e: 'global' },
    collectionVariables: { b: 'collection', c: 'collection' },
    variables: { c: 'environment', baseUrl: 'environment', e: 'environment' },
    baseUrl: 'https://a.example/',
    localVariables: { e: 'local "quoted"', 'with blank ': '{{a}}' },
  }
  const answer = await send(url, {
    ...scopes,
    target: { path: '/', method: 'POST' },
    values: {
      query: { '{{a}}': '{{baseUrl}}&', '{{ n}}': '{{ä}}' },
      header: { 'Content-Type': 'application/json', 'X-{{a}}': '{{a}} {{b}} {{c}} {{baseUrl}} {{e}}' },
      cookie: { c: '{{with blank }}' },
      body: '{"text": "{{e}}", "count": {{ n}}, "big": 9007199254740993}',
    },
    globals: { ...scopes.globals, ' n': '7', ä: 'ö' },
  })
  const { url: path, headers, body } = JSON.parse(answer.result.response!.body)
  // Names and values are filled in first and encoded afterwards. So the & behind {{baseUrl}}
  // becomes %26 and does not begin another parameter.
  expect(path).toBe('/?global=https%3A%2F%2Fa.example%2F%26&7=%C3%B6')
  expect(headers['x-global']).toBe('global collection environment https://a.example/ local "quoted"')
  // This takes two steps: the variable 'with blank ' holds {{a}}, and that one holds global. The
  // blank at its end belongs to the name.
  expect(headers.cookie).toBe('c=global')
  // The quotes of e are escaped, or the body would no longer be JSON. The big number must not pass
  // through a JavaScript number on its way, which would make 9007199254740992 of it.
  expect(body).toBe('{"text": "local \\"quoted\\"", "count": 7, "big": 9007199254740993}')

  // The blank within the braces finds no variable either, and the message leaves it out.
  const lost = await send(url, { ...scopes, values: { header: { 'X-A': '{{ nobody}}' } } })
  expect(lost.error).toBe('Variable nobody is not defined.')
  const both = await send(url, {
    ...scopes,
    values: { header: { 'X-A': '{{user}}' }, body: '{"password": "{{password}}", "count": {{count}}}' },
  })
  // The names are gathered from header and body before the request is given up, so its user hears
  // of all three at once.
  expect(both.error).toBe('Variables user, password, count are not defined.')
  // This request brings no variables of any scope. Then braces are plain text and go out as they
  // stand, instead of keeping the request at home.
  const literal = await send(url, { values: { header: { 'X-A': '{{a}}' } } })
  expect(JSON.parse(literal.result.response!.body).headers['x-a']).toBe('{{a}}')
})

test('a value that a script sets anew counts, whatever another request has left behind', async () => {
  const { send } = openProtocol(engine)
  const answer = await send(await serve(echo), {
    variables: { kept: 'environment' },
    localVariables: { job: 'left', kept: 'left' },
    values: { header: { 'X-A': '{{job}} {{kept}}' } },
    scripts: { before: 'pm.environment.set("job", "new")', after: '' },
  })
  // Both names have a local value left over, and that would win, as kept shows. Setting job in the
  // environment takes its leftover away, so the new value gets through.
  expect(JSON.parse(answer.result.response!.body).headers['x-a']).toBe('new left')
  // The leftover is gone from the scope that is reported, too, and can't come back with the next
  // request.
  expect(answer.result.scripts!.prerequest[0]!.local).toEqual({ kept: 'left' })

  const both = await send(await serve(echo), {
    variables: {},
    localVariables: { job: 'left' },
    values: { header: { 'X-A': '{{job}}' } },
    scripts: {
      before: 'pm.environment.set("job", "for all"); pm.variables.set("job", "for this")',
      after: '',
    },
  })
  // Here the script itself has set both, one after the other. A local value that comes after the
  // one of the environment is no leftover, so the narrower scope wins as usual.
  expect(JSON.parse(both.result.response!.body).headers['x-a']).toBe('for this')
})

test('the whole interface that the editor offers works', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(async (request, response) => {
    // The script after the request looks for this cookie in pm.cookies.
    response.setHeader('Set-Cookie', 'session=1')
    // Gives the response time something to measure. The script asks for at least 15 ms, a little
    // less than the wait, as timers are not exact.
    if (request.url === '/health') await setTimeout(20)
    await echo(request, response)
  })
  const answer = await send(url, {
    target: { path: '/pets', method: 'POST' },
    values: { header: { 'Content-Type': 'application/json' }, body: '{"id": 1}' },
    scripts: {
      before: `
        pm.request.headers.upsert({ key: "X-Trace-Id", value: "t1" })
        pm.environment.set("signature", CryptoJS.HmacSHA256("string", "key").toString())
        const jar = pm.cookies.jar()
        await new Promise((done, fail) => jar.set("${url}", "mine", "1", (error) => error ? fail(error) : done()))
        console.log("encoded", CryptoJS.enc.Base64.stringify(CryptoJS.enc.Utf8.parse("hello")), { a: 1 })
        pm.sendRequest("${url}/token", (error, response) => {
          if (error) throw error
          pm.environment.set("path", response.json().url)
        });
        (async () => {
          const response = await pm.sendRequest({ url: "${url}/health", method: "PUT", body: { mode: "raw", raw: "x" } })
          pm.expect(response.responseTime).to.be.within(15, 60000)
          pm.environment.set("healthStatus", String(response.code) + response.json().method + response.json().body)
        })()`,
      after: `
        const data = pm.response.json()
        pm.test("response", () => {
          pm.expect(pm.response.code).to.be.within(200, 299)
          pm.expect(pm.response.responseTime).to.be.below(60000)
          pm.expect(pm.response.responseSize).to.be.above(10)
          pm.response.to.have.header("Content-Type", "application/json")
          pm.response.to.have.jsonSchema({ type: "object", required: ["url"], properties: { url: { type: "string" } } })
          pm.expect(data.headers["x-trace-id"]).to.equal("t1")
          pm.expect(data.headers.cookie).to.include("mine=1")
          pm.expect(JSON.parse(data.body)).to.eql({ id: 1 })
          pm.expect(pm.response.text()).to.include("/pets")
          pm.expect(pm.cookies.has("session")).to.be.true
        })
        pm.test("fails", () => pm.expect([1]).to.have.lengthOf.at.least(2))
        pm.test.skip("later", () => {})
        const me = { name: "me", bad: new RangeError("low") }
        console.warn("done", new Map([["a", 1]]), new Set([/x/g]), Object.assign(me, { me }), 12n)
        undefined.nothing`,
    },
  })
  const { scripts } = answer.result
  // The first script ends with a callback and an async function that it does not wait for. path
  // and healthStatus are set only in there, so they are missing if the process reports before such
  // work is done.
  expect(scripts!.prerequest[0]).toMatchObject({
    environment: {
      path: '/token',
      healthStatus: '200PUTx',
      signature: expect.stringMatching(/^[\da-f]{64}$/),
    },
  })
  expect(scripts!.prerequest[0]!.error).toBeUndefined()
  // A failed assertion brings its message along and does not end the script, so the one behind it
  // is still reported. A skipped one counts as passed.
  expect(scripts!.assertions).toEqual([
    { name: 'response', passed: true, skipped: false },
    { name: 'fails', passed: false, skipped: false, error: { message: expect.stringContaining('length') } },
    { name: 'later', passed: true, skipped: true },
  ])
  // The last line of the script throws outside of any pm.test, so this is the error of the script
  // and no assertion.
  expect(scripts!.test[0]!.error?.message).toContain('TypeError')
  expect(scripts!.passed).toBe(false)
  // The messages are as plainValue leaves them: { a: 1 } stays an object, Map, Set and bigint
  // become the words of Node's inspect, an error within an object shrinks to name and message, and
  // me, which holds itself, ends in [Circular].
  expect(scripts!.console.map(({ level, messages }) => [level, ...messages])).toEqual([
    ['log', 'encoded', 'aGVsbG8=', { a: 1 }],
    [
      'warn',
      'done',
      "Map(1) { 'a' => 1 }",
      'Set(1) { /x/g }',
      { name: 'me', bad: 'RangeError: low', me: '[Circular]' },
      '12n',
    ],
    // What a script throws ends it, so it comes last.
    ['error', scripts!.test[0]!.error!.message],
  ])
})

test('a test that is async counts when it is over', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  // Different ways to end: after a timer, by a failed expectation behind an await, by a throw
  // before any await, by a rejection without a reason, and by calling done. The chained next needs
  // pm.test to return something to go on with, even though the test before it fails.
  const after = `pm.test("holds", async () => { await new Promise((done) => setTimeout(done, 5)); pm.expect(1).to.eql(1) })
    pm.test("fails", async () => { await crypto.subtle.digest("SHA-1", new Uint8Array(1)); pm.expect(1).to.eql(2) })
    pm.test("throws", async () => { throw new TypeError("early") }).test("next", () => {})
    pm.test("gives up", () => Promise.reject())
    pm.test("called back", (done) => setTimeout(done, 1))`
  const { scripts } = (await send(url, { scripts: { after } })).result
  // Failures within tests stay with their assertions. The script as a whole has none.
  expect(scripts!.test[0]!.error).toBeUndefined()
  const outcomes = scripts!.assertions.map(({ name, passed, error }) => [name, passed, error?.message])
  // Compared by name and not by place, since tests that run side by side need not end in the order
  // in which they began.
  expect(new Map(outcomes.map(([name, ...outcome]) => [name, outcome]))).toEqual(
    new Map([
      ['holds', [true, undefined]],
      ['fails', [false, 'expected 1 to deeply equal 2']],
      ['throws', [false, 'TypeError: early']],
      ['next', [true, undefined]],
      ['gives up', [false, 'Rejected with undefined']],
      ['called back', [true, undefined]],
    ]),
  )
  expect(scripts!.passed).toBe(false)
})

test('a script may write an address as people do', async () => {
  const { send } = openProtocol(engine)
  // Sends back the path as it came over the line, still encoded.
  const url = await serve(({ url }, response) => response.end(url))
  const before = `pm.request.url = "${url}/grüße an/{{who am i}}?q=a b&c=1+2"
    pm.sendRequest("${url}/ein ä", (error, response) => pm.environment.set("heard", error ? String(error) : response.text()))`
  const { response, scripts } = (await send(url, { variables: { 'who am i': 'ö/x' }, scripts: { before } }))
    .result
  // Blanks and umlauts are encoded where they were typed. The slash in the value of the variable
  // becomes %2F, so that it adds no segment to the path, while the + in the query is left alone.
  expect(response!.body).toBe('/gr%C3%BC%C3%9Fe%20an/%C3%B6%2Fx?q=a%20b&c=1+2')
  expect(scripts!.prerequest[0]!.environment!.heard).toBe('/ein%20%C3%A4')
})

test('a script reaches neither files nor processes nor the cookies of others', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const tricks = [
    `require("fs").readFileSync("/etc/hostname")`,
    `require("child_process").execSync("id")`,
    `(() => {}).constructor("return process")().kill(1, 0)`,
    `(() => {}).constructor("return process.getBuiltinModule('fs')")().readFileSync("/etc/hostname")`,
    `(await import("node:fs")).readFileSync("/etc/hostname")`,
    // By the name that it has in the program of the process.
    `(() => {}).constructor("return load")()("http").get("${url}")`,
    `(await (() => {}).constructor("return import('node:fs')")()).readFileSync("/etc/hostname")`,
    `await new Promise((done, fail) => pm.cookies.jar().getAll("http://bank.example", (error) => error ? fail(error) : done()))`,
    `await pm.sendRequest({ url: "${url}", method: "POST", body: { mode: "file", file: { src: "${fixture('key.pem')}" } } })`,
  ]
  // Each trick has a try of its own, so a failure does not keep the next one from its turn.
  // Success is printed as log and failure as info, which is how the two are told apart below.
  const before = tricks
    .map(
      (trick, index) =>
        `try { ${trick}; console.log("broke out by ${index}") } catch (error) { console.info(error) }`,
    )
    .join('\n')
  const { scripts, response } = (await send(url, { scripts: { before } })).result
  expect(scripts!.console.filter(({ level }) => level === 'log')).toEqual([])
  // One line for each trick shows that all of them were run. Without this, a script that ended
  // early would pass as well.
  expect(scripts!.console).toHaveLength(tricks.length)
  // Errors that the script catches itself do not stop its request.
  expect(response?.status).toBe(200)

  // This changes the request that the script stands before, not one that it sends itself. Here the
  // whole request is refused, as there is no call in the script that could fail.
  const stolen = `pm.request.body = { mode: "formdata", formdata: [{ key: "a", type: "file", src: "${fixture('key.pem')}" }] }`
  const refused = await send(url, { target: { path: '/', method: 'POST' }, scripts: { before: stolen } })
  expect(refused.error).toBe('A script may not add files to a request.')
})

/** Keeps its process as busy as a loop, but no processor. */
const block = (ms: number) => `Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ${ms})`

test('a script that runs for ever is ended, honest work is not', async () => {
  // Runs the code as a test script in a process of its own, with no protocol around it.
  const run = async (code: string, patienceMs?: number) => {
    const script = new ScriptProcess(join(builtEngine, 'scripts'))
    // Also ends the process when an expectation fails, so that no endless loop outlives the test.
    onTestFinished(() => script.end())
    const event = { listen: 'test' as const, script: { exec: [code] } }
    return script.execute(event, { context: {} }, new AbortController().signal, patienceMs)
  }
  // Not awaited before the end, so that it runs beside the other script. Its rejection is already
  // handled here and can't surface as unhandled in the meantime.
  const endless = expect(run('while (true) {}', 1000)).rejects.toThrow(
    'The script runs for ever and was ended.',
  )
  // Blocks for six seconds, far beyond the patience that the loop gets, but uses no processor
  // time. The TypeError comes from the code behind the block, so the script was left to finish its
  // wait.
  expect(await run(`${block(6000)}; undefined.done`)).toMatchObject({ error: { name: 'TypeError' } })
  await endless
})

test('an answer is shown, though the script that checks it runs for ever', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const message = 'The script runs for ever and was ended.'
  let answer: Awaited<ReturnType<typeof send>> | undefined
  // On a busy machine the first time is over before the script has begun.
  for (const timeoutMs of [5000, 20_000]) {
    answer = await send(url, { variables: { a: '1' }, scripts: { after: block(60_000) }, timeoutMs })
    if (answer.result.scripts?.test[0]?.error?.message === message) break
  }
  // The response was there before the script began, so it is kept, and the error goes to the test
  // event alone. The environment is the one that was handed in, as the script was ended before it
  // could give one back.
  expect(answer!.result).toMatchObject({
    response: { status: 200 },
    scripts: { passed: false, test: [{ error: { message }, environment: { a: '1' } }] },
  })
})

test('a request stays at home when its script wants too much, calls it off, or fails', async () => {
  const { send, ask } = openProtocol(engine)
  // Goes up with each request that reaches the server. As long as it is 0, nothing has left.
  let count = 0
  const url = await serve((_, response) => response.end(String(count++)))
  // Every round keeps another array of a million entries, so the heap grows until something ends
  // the script.
  const greedy = ['const all = []; while (true) all.push(new Array(1e6).fill(all.length))']
  // Only there does a limit count these.
  if (process.platform === 'linux')
    greedy.push('const all = []; while (all.length < 200) all.push(new Uint8Array(2 ** 24).fill(1))')
  // The second script asks for at most 200 times 16 MiB, which is 3200 MiB, so its loop has an end
  // even where no limit stops it.
  const refused = await Promise.all(
    greedy.map((before) => send(url, { scripts: { before }, timeoutMs: 60_000 })),
  )
  // On a slow machine the first takes too long before it takes too much.
  for (const { error } of refused) expect(error).toMatch(/used up its memory|runs for ever|allocation failed/)
  // Calling the request off is the script's own wish, and yet the send does not count as a
  // success.
  const skipped = await send(url, { scripts: { before: 'pm.execution.skipRequest()' } })
  expect(skipped.success).toBe(false)
  expect(count).toBe(0)

  const thrown = await send(url, {
    target: { path: '/', method: 'DELETE' },
    scripts: { before: 'console.log("signing"); undefined.sign()' },
  })
  expect(thrown.error).toMatch(/^The script before the request failed, so nothing was sent\. TypeError/)
  // What was printed before the failure is handed over along with it.
  expect(thrown.result.scripts!.console.map(({ messages }) => messages[0])).toContain('signing')
  expect(count).toBe(0)

  // The interval always leaves the process something to do, so the script does not end by itself.
  const waiting = send(url, { scripts: { after: 'await new Promise(() => setInterval(() => {}, 100))' } })
  // Closing earlier would only show that a request can be stopped before it goes out. Here it has
  // to be under way.
  await expect.poll(() => count).toBe(1)
  await ask('session:close', { sessionId: 'one' })
  // Closing the session has to settle the send that still waits, or this line would hang.
  expect(await waiting).toMatchObject({ success: false })
})
