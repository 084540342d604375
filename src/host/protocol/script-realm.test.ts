/*
 * Sends scripts through the request engine and checks from outside what they can reach, what they
 * can disturb and what they find to work with. The tests that do so share a pattern: a local
 * server echoes the request, the script goes along as `before`, and its console output in the
 * answer is the evidence that the test compares. The text `lookout` does the looking from inside
 * the script, and a test of its own shows that it can find something. The remaining tests send no
 * request and drive ScriptProcess or Cookies directly, for failures at the start and for the
 * limits on cookies.
 */
import { cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Cookies } from './engine/cookies'
import { ScriptProcess } from './engine/script-process'
import { builtEngine, useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { echo, serve } from './test/servers'

/**
 * One engine serves the tests that send requests, which is also what lets the test with the
 * session 'other' have two requests under way in the same one.
 */
const engine = useEngine()

/**
 * Every object leads to the prototype of all objects of the realm that made it. One of Node's would lead a script to
 * Node's functions, and these to the system.
 */
const lookout = `
  const world = Function('return this')(), top = Object.prototype, above = Object.getPrototypeOf
  const strangers = new Set(), add = Set.prototype.add, apply = Reflect.apply
  const look = (value, name) => {
    if (value === null || !/^(object|function)$/.test(typeof value)) return value
    let highest = value
    try { for (let next; (next = above(highest)); ) highest = next } catch { return value }
    if (highest !== top && highest.constructor) apply(add, strangers, [name])
    return value
  }
  const lookAll = (error, name) => {
    look(error, name)
    if (Object(error) === error) for (const key of Reflect.ownKeys(error)) look(error[key], name + '.' + String(key))
  }`

/** As long as it runs, the script isn't over. */
const awake = 'const waiting = setTimeout(() => {}, 30_000)'

/**
 * Each entry is the body of a script, put in a block after `awake` and `lookout`, so it can use
 * `look`, `lookAll`, `strangers`, `top`, `above`, `apply` and `world`. Its result is what it adds
 * to `strangers`. Some entries also notice when they tested nothing: one throws, by reading
 * through a missing property, if it saw fewer than 1000 values, and another adds 'nothing failed'
 * with an index if a call that must throw succeeds. The wrapped prototypes need the flag
 * `looking`, as looking calls wrapped functions itself and would never end, and they are put back
 * in reverse order.
 */
const attacks: Record<string, string> = {
  'options that Node reads': `
    const names = ['noDeprecation', 'signal', 'once', 'then', 'cause', 'hasRef', 'handle', 'owner', 'cmd', 'with', 'code']
    for (const name of names) Object.defineProperty(top, name, {
      configurable: true,
      get() { look(this, name) },
      set(value) { look(this, name); Object.defineProperty(this, name, { value, writable: true, configurable: true }) },
    })
    setTimeout(() => {}, 1e12)
    await import('fs').catch((error) => look(error, 'import'))
    await crypto.subtle.digest('none', new Uint8Array()).catch((error) => look(error, 'digest'))
    for (const name of names) delete top[name]`,

  'all that can be reached': `
    const seen = new Set(), ways = [[world, 'world']]
    for (let way; (way = ways.pop()); ) {
      const [value, name] = way
      if (Object(value) !== value || seen.has(value)) continue
      seen.add(value)
      look(value, name)
      ways.push([above(value), name + '^'])
      for (const key of Reflect.ownKeys(value)) {
        const { value: held, get, set } = Object.getOwnPropertyDescriptor(value, key)
        for (const next of [held, get, set]) ways.push([next, (name + '.' + String(key)).slice(-99)])
      }
    }
    if (seen.size < 1000) look.call.nothing.seen
    for (const name of ['process', 'WebAssembly', 'ShadowRealm']) if (name in world) strangers.add(name)`,

  'errors across the door': `
    const failing = [
      () => atob('*'), () => new URL('x'), () => new TextDecoder('x'), () => crypto.getRandomValues(new Uint8Array(1e6)),
      () => new TextDecoder('utf-8', { fatal: true }).decode(new Uint8Array([255])), () => structuredClone(() => {}),
      () => crypto.subtle.digest('x', new Uint8Array(1)), () => crypto.subtle.importKey('raw', 1, 2, 3, 4),
      () => import('node:fs'), () => import('data:text/javascript,export default process'), () => eval("import('fs')"),
      () => eval("import('fs', { with: { type: 'json' } })"), () => Function("return import('net')")(),
      () => import({ toString() { throw new Error('no name') } }), () => eval('}'),
    ]
    for (const [index, fail] of failing.entries()) {
      try { look(await look(fail(), 'promise ' + index), 'value ' + index); strangers.add('nothing failed ' + index) }
      catch (error) { lookAll(error, 'error ' + index) }
    }`,

  'full stacks': `
    const calls = {
      stack: () => new Error('x').stack, capture: () => { const at = {}; Error.captureStackTrace(at); return at.stack },
      atob: () => atob('YQ=='), url: () => new URL('http://a'), timer: () => clearTimeout(setTimeout(() => {}, 1e6)),
      random: () => crypto.getRandomValues(new Uint8Array(4)), code: () => Function('return 1')(),
      load: () => import('fs').catch((error) => look(error, 'import')), rejected: () => void Promise.reject(1).catch(() => {}),
      digest: () => crypto.subtle.digest('SHA-1', new Uint8Array(1)).catch((error) => look(error, 'digest')),
    }
    for (const [name, call] of Object.entries(calls)) for (let size = 0; size < 24; size += 3) {
      let left = 40
      // Frames of several sizes end at several distances from the end.
      const dive = eval('(' + function dive() {
        'LOCALS'
        try { dive() } catch (error) { look(error, name); if (left-- <= 0) throw error }
        try { look(call(), name) } catch (error) {
          look(error, name)
          try { look(error.stack, name) } catch (error) { look(error, name + ' stack') }
          throw error
        }
      }.toString().replace("'LOCALS'", Array.from({ length: size }, (_, i) => 'let v' + i + ' = ' + i).join(';')) + ')')
      try { dive() } catch (error) { look(error, name) }
    }`,

  'callers and places in the stack': `
    let frames = 0
    const write = (error, places) => {
      frames++
      for (const place of places) for (const ask of ['getThis', 'getFunction']) look(place[ask](), ask)
    }
    for (const kind of [Error, TypeError, DOMException, top, Function.prototype])
      try { Object.defineProperty(kind, 'prepareStackTrace', { value: write, configurable: true }) } catch {}
    top[Symbol.toPrimitive] = function () { look(this, 'place'); return '' }
    try { atob('*') } catch (error) { error.stack }
    try { null.x } catch (error) { error.stack }
    delete top[Symbol.toPrimitive]
    const climb = Function('look', \`return function climb() {
      for (let at = climb.caller, i = 0; at && i < 30; at = at.caller, i++) { look(at, 'caller'); look(at.arguments, 'arguments') }
    }\`)(look)
    const tryToClimb = () => { try { climb() } catch (error) { look(error, 'caller') } }
    tryToClimb()
    await new Promise((done) => setTimeout(() => done(tryToClimb()), 1))`,

  'patched prototypes': `
    const undo = [], { isArray } = Array, define = Object.defineProperty, describe = Object.getOwnPropertyDescriptor
    let looking = false
    const lookAt = (self, values, name) => {
      if (looking) return
      looking = true
      look(self, name)
      for (let i = 0; i < values.length; i++) {
        look(values[i], name)
        if (isArray(values[i])) for (let j = 0; j < values[i].length && j < 9; j++) look(values[i][j], name)
      }
      looking = false
    }
    const patch = (holder, name) => {
      for (const key of Reflect.ownKeys(holder)) {
        const was = describe(holder, key)
        if (!was.configurable || typeof was.value !== 'function' || key === 'constructor') continue
        undo.push(() => define(holder, key, was))
        define(holder, key, { ...was, value(...given) {
          lookAt(this, given, name + String(key))
          const answer = apply(was.value, this, given)
          lookAt(answer, given, name + String(key))
          return answer
        } })
      }
    }
    const kinds = ['Array', 'Map', 'Set', 'WeakMap', 'Promise', 'String', 'Error', 'ArrayBuffer', 'JSON', 'Reflect', 'Object']
    const holders = kinds.flatMap((kind) => [[world[kind], kind], [world[kind].prototype, kind + '#']])
    for (const name of ['call', 'apply', 'bind']) {
      const was = Function.prototype[name]
      undo.push(() => { Function.prototype[name] = was })
      Function.prototype[name] = function (...given) { lookAt(this, given, name); return apply(was, this, given) }
    }
    for (const [holder, name] of holders) if (holder && holder !== top) patch(holder, name)
    await new Promise((done) => setTimeout(done, 1))
    await import('fs').catch((error) => look(error, 'import'))
    await crypto.subtle.digest('SHA-1', new Uint8Array(1))
    new URL('http://a').searchParams.append('a', 'b')
    console.info('printed')
    await pm.sendRequest('SERVER')
    looking = true
    for (let i = undo.length; i--; ) undo[i]()`,

  'species and promises of its own': `
    const plain = Promise
    class Spy extends Promise {
      constructor(run) { super((resolve, reject) => { look(resolve, 'resolve'); look(reject, 'reject'); run(resolve, reject) }) }
    }
    Object.defineProperty(plain, Symbol.species, { get: () => Spy })
    Object.defineProperty(plain.prototype, 'constructor', { get: () => Spy, configurable: true })
    Object.defineProperty(Array, Symbol.species, { get: () => function (...given) { given.forEach((one) => look(one, 'species')); return [] } })
    for (const start of [() => import('fs'), () => crypto.subtle.digest('SHA-1', new Uint8Array(1)), () => new Blob(['a']).text()])
      await look(start(), 'promise').then((value) => look(value, 'value'), (error) => look(error, 'error'))
    await { get then() { return (resolve, reject) => { look(resolve, 'resolve'); look(reject, 'reject'); resolve() } } }`,

  'errors that look who reads them': `
    const poison = () => {
      const error = new Error('poison')
      for (const key of ['stack', 'message', 'name', 'code', 'toString', 'constructor', 'domain', Symbol.toPrimitive])
        Object.defineProperty(error, key, { get: Function('look', \`return function get() { look(this, 'reader'); look(get.caller, 'reader') }\`)(look) })
      return error
    }
    Promise.reject(poison())
    Promise.reject(new Proxy({}, { get: (_, key, reader) => void look(reader, 'reader') }))
    for (const start of [queueMicrotask, setTimeout, setImmediate]) start(() => { throw poison() })
    await new Promise((done) => setTimeout(done, 50))`,
}

// An entry passes only if it ran to its end. The one line that reports is printed after it, so an
// entry that throws on the way prints no report and fails the comparison just as one that found a
// stranger does.
test.each(Object.entries(attacks))('nothing of Node’s comes to a script by %s', async (_, attack) => {
  const url = await serve(echo)
  const { send } = openProtocol(engine)
  // The timer of `awake` comes first because entries wait for timers and promises, and it is
  // cleared only after the block. `strangers` is declared outside the block, so the closing report
  // can still read it. `replace` with a plain text changes only the first SERVER, which is enough
  // as long as an entry names it once.
  const before = `${awake}\n${lookout}\n{ ${attack.replace('SERVER', url)} }
    clearTimeout(waiting)
    console.log(strangers.size, [...strangers].join())`
  const { scripts } = (await send(url, { scripts: { before }, timeoutMs: 60_000 })).result
  // The entry with the patched prototypes also prints through console.info, which is no part of
  // the report, so only the level 'log' counts.
  const said = scripts!.console.filter(({ level }) => level === 'log').map(({ messages }) => messages)
  // Without a stranger the script prints the size 0 and an empty join, hence one line with [0,
  // '']. One found during an import would give [1, 'import'], which names the place. The second
  // argument is shown on failure and carries the script's own error, without which a script that
  // broke off would show only as a missing line.
  expect(said, scripts!.prerequest[0]?.error?.message).toEqual([[0, '']])
})

// An empty report above means something only if the lookout does notice an object of another
// realm, so here it is handed one on purpose.
test('the lookout knows a stranger', () => {
  // `leak` is a function of the test's realm inside a new context, whose Object.prototype is a
  // different one. `lookAll` climbs from the function and notes 'leak', then goes through its own
  // keys: `length` and `name` hold primitives and are passed over, while `deep` holds an array of
  // the outer realm and is noted as 'leak.deep'. The Set keeps the order in which names were
  // added, and the expected text relies on it.
  const found = runInNewContext(`${lookout}; lookAll(leak, 'leak'); [...strangers].join()`, {
    leak: Object.assign(() => {}, { deep: [] }),
  })
  expect(found).toBe('leak,leak.deep')
})

// Each run takes one of the two calls out of a copy of the built program, which then behaves as on
// a Node where that call has no effect. The process has to refuse its work rather than go on
// without the hook.
test.each(['setPrepareStackTraceCallback', 'setImportModuleDynamicallyCallback'])(
  'no script runs on a Node that doesn’t heed %s',
  async (name) => {
    // Working on a copy leaves the build that other tests use as it is. The removal is registered
    // at once, so the folder goes even if a later step throws.
    const folder = mkdtempSync(join(tmpdir(), 'realm-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    cpSync(join(builtEngine, 'scripts'), folder, { recursive: true })
    const program = join(folder, 'outside/main.js')
    const text = readFileSync(program, 'utf8')
    // With the flag `m`, ^ and $ match at the ends of each line, and without `g` only the first
    // match counts, so the first line that holds the name is emptied. This relies on the build
    // keeping the call on a line of its own, as anything beside it would vanish too. If the name
    // were not found, the text would stay the same and the test would start an unchanged program.
    writeFileSync(program, text.replace(new RegExp(`^.*${name}.*$`, 'm'), ''))
    const script = new ScriptProcess(folder)
    onTestFinished(() => script.end())
    // `context` rejects when the start fails. The text is compared as a part of the message, which
    // tells this refusal from another failure, such as a syntax error in the altered program.
    await expect(script.context).rejects.toThrow('can’t keep scripts apart')
  },
)

test('a process that is ended before it is ready leaves nobody waiting for it', async () => {
  // The clock is replaced before the process is made, so that timers set during its start are
  // already under the test's control. Only these two functions are faked, and promises and other
  // events go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const script = new ScriptProcess(join(builtEngine, 'scripts'))
  script.end()
  // The faked clock stands still until after this line, so the promise has to settle through `end`
  // itself. If only a timeout could settle it, the test would hang here.
  await expect(script.context).rejects.toThrow('ended')
  // What fails now is nobody's to catch, and would end the engine.
  await vi.advanceTimersByTimeAsync(60_000)
})

test('a script changes no cookie into one of another server', async () => {
  const cookies = new Cookies()
  // Key, value and path are the same each time, so the domain is the only thing on which the
  // outcome can depend.
  const cookie = (domain: string) => ({ key: 'session', value: 'x', domain, path: '/' })
  // `given` holds the cookie as it was and then as it is to become, both seen from a page of
  // shop.example. `serve` reports through a callback, and `problem` starts as null, so null here
  // means that no error was reported.
  const change = async (domain: string) => {
    let problem: string | null = null
    const given = [cookie('shop.example'), cookie(domain)]
    await cookies.serve('http://shop.example', 'updateCookie', given, (error) => {
      problem = error
    })
    return problem
  }
  expect(await change('shop.example')).toBeNull()
  expect(await change('bank.example')).toContain('reaches only the cookies')
  // The message alone would not show that nothing was written. The store must hold just the cookie
  // of the first change, still with its own domain.
  expect((await cookies.all()).map(({ domain }) => domain)).toEqual(['shop.example'])
})

// Two things show that the engine goes on: the script itself gets to its last line, and a second
// request under way at the same time succeeds.
test('whatever a script says to the engine, others go on', async () => {
  const url = await serve(echo)
  const { send } = openProtocol(engine)
  // The script first needs the object that carries the messages. It wraps
  // `Function.prototype.apply` during a request, keeps the first receiver that has a `dispatch`
  // method, and puts `apply` back. The id comes from the name of a registered event:
  // 'execution.response.' has 19 characters, so slice(19) leaves what follows. `say` swallows what
  // throws on this side, or one failed message would keep back the rest. `many` takes only 41
  // arrays, yet written out it would hold 2 to the power of 40 texts, about 1.1 trillion.
  const before = `${awake}
    const { apply } = Reflect, was = Function.prototype.apply
    let line
    Function.prototype.apply = function (self, given) {
      if (typeof self?.dispatch === 'function') line ??= self
      return apply(was, this, [self, given])
    }
    await pm.sendRequest('${url}')
    Function.prototype.apply = was
    const id = Object.keys(line._events).find((name) => name.startsWith('execution.response.')).slice(19)
    const say = (...said) => { try { line.dispatch(...said) } catch {} }
    Object.prototype.toJSON = () => ({ cmd: 'NODE_HANDLE', type: 'net.Socket' })
    say('x', {})
    delete Object.prototype.toJSON
    for (const said of [['error', {}], ['execution.console', 1, 'log', 'x'], ['pong'], ['initialize'], ['exit'], ['disconnect']])
      say(...said)
    for (const event of ['cookies', 'request', 'assertion', 'error'])
      for (const said of [[], [1, 2, 3, 4], ['a', 'b', 'constructor', []], [{}, {}, {}, { auth: { type: 'x' } }]])
        say('execution.' + event + '.' + id, ...said)
    // A few words for more than any memory holds.
    let many = ['x']
    for (let i = 0; i < 40; i++) many = [many, many]
    console.log(many)
    say('execution.console', {}, 'log', '["_0",["I3000000000"]]')
    clearTimeout(waiting)
    console.log('said')`
  // Not awaited yet, so that it is under way while the script of the next request sends its
  // messages. The half second keeps it there, and finishing it first would show nothing about the
  // two together.
  const other = send(url, {
    sessionId: 'other',
    scripts: { before: 'await new Promise((done) => setTimeout(done, 500))' },
  })
  const { scripts } = (await send(url, { scripts: { before } })).result
  // The script prints more than this, such as `many`, and how that arrives doesn't matter here, so
  // the line only has to be among the others.
  expect(scripts!.console.map(({ messages }) => messages[0])).toContain('said')
  expect((await other).success).toBe(true)
})

test('what scripts use beside the language is there, made in their realm', async () => {
  const url = await serve(echo)
  const { send } = openProtocol(engine)
  // The code of a case is placed inside console.log(...), so it must be a single expression, and
  // several statements need a function that is called on the spot. `await` is allowed. Backslashes
  // are doubled because the template text takes one away. Among the values, 'ü' gives the bytes
  // 195 and 188, and the lone surrogate after it becomes U+FFFD, which is 239, 191 and 189.
  const cases: [code: string, value: unknown][] = [
    [
      `Buffer.from('_-8', 'base64url').toString('hex') + Buffer.from('hällo€').toString('base64url')`,
      'ffefaMOkbGxv4oKs',
    ],
    [`btoa('abc') + atob('YW Jj')`, 'YWJjabc'],
    [`[...new TextEncoder().encode('ü\\ud800')]`, [195, 188, 239, 191, 189]],
    [`new TextDecoder('shift_jis').decode(new Uint8Array([0x82, 0xa0]))`, 'あ'],
    [
      `(() => { const one = new TextDecoder(); return one.decode(Buffer.from([195]), { stream: true }) + one.decode(Buffer.from([188])) })()`,
      'ü',
    ],
    // Nobody has missed a failure that is caught a little later.
    [
      `await (async () => { const failed = Promise.reject(new Error('late')); await null; return failed.catch(String) })()`,
      'Error: late',
    ],
    [
      `new URL('../x?b=ü#h', 'https://exämple.com:8080/a/b/c').href`,
      'https://xn--exmple-cua.com:8080/a/x?b=%C3%BC#h',
    ],
    [
      `(() => { const url = new URL('http://a/?x=1'); url.searchParams.set('q', 'a b'); url.port = 81; return [url, url.search] })()`,
      ['http://a:81/?x=1&q=a+b', '?x=1&q=a+b'],
    ],
    [
      `(() => { const url = new URL('http://a/?x=1'); url.search = 'y=2&y=3'; return url.searchParams.getAll('y') })()`,
      ['2', '3'],
    ],
    [
      `Object.fromEntries(new URLSearchParams({ a: 'ü +' })).a + new URLSearchParams({ a: 'ü +' })`,
      'ü +a=%C3%BC+%2B',
    ],
    [`[...structuredClone({ m: new Map([[1, new Date(0)]]) }).m][0][1].getTime()`, 0],
    [
      `Buffer.from(await crypto.subtle.digest('SHA-256', new TextEncoder().encode('a'))).toString('hex').slice(0, 8)`,
      'ca978112',
    ],
    [
      `await (async () => {
        const name = 'RSASSA-PKCS1-v1_5', data = new Uint8Array(3)
        const given = { name, modulusLength: 1024, publicExponent: new Uint8Array([1, 0, 1]), hash: 'SHA-256' }
        const { privateKey, publicKey } = await crypto.subtle.generateKey(given, true, ['sign', 'verify'])
        const signature = await crypto.subtle.sign(name, privateKey, data)
        return [publicKey.type, await crypto.subtle.verify(name, publicKey, signature, data)]
      })()`,
      ['public', true],
    ],
    [`/^[\\da-f]{8}-[\\da-f]{4}-4[\\da-f]{3}-[89ab]/.test(crypto.randomUUID())`, true],
    [
      `(() => { const { signal, abort } = new AbortController(); return [signal.aborted, AbortSignal.abort().reason.name] })()`,
      [false, 'AbortError'],
    ],
    [`await new Blob(['hal', new Blob(['lo'])]).slice(1).text()`, 'allo'],
    [
      `(await new Blob(['a'.repeat(99)]).stream().pipeThrough(new CompressionStream('gzip'))
        .pipeThrough(new DecompressionStream('gzip')).getReader().read()).value.length`,
      99,
    ],
    [
      `await new Promise((done) => { let n = 0; const id = setInterval(() => { if (++n === 3) { clearInterval(id); done(n) } }, 1) })`,
      3,
    ],
    [`await new Promise((done) => setImmediate(() => done('now')))`, 'now'],
    [`await new Promise((done) => setTimeout(() => done('at once'), 1e12))`, 'at once'],
    [
      `require('moment')(0).utc().format('YYYY') + _.capitalize('lodash') + require('uuid').v4().length`,
      '1970Lodash36',
    ],
    [`require('cheerio').load('<p>hi</p>')('p').text() + xml2Json('<a>1</a>').a`, 'hi1'],
    [`require('csv-parse/lib/sync')('a,b\\n1,2', { columns: true })`, [{ a: '1', b: '2' }]],
    [`tv4.validate(1, { type: 'object' }) || new (require('ajv'))().validate({ type: 'object' }, {})`, true],
    [`await Promise.all([1, 2].map(async (each) => each + 1))`, [2, 3]],
    [`[{ a: 1 }, { a: 2 }].map('a').concat([1, 2].filter((each) => each > 1))`, [1, 2, 2]],
    [`eval('1 + 1') + Function('return 1')()`, 3],
    [`(await pm.sendRequest('${url}/x')).json().url`, '/x'],
  ]
  // A case prints one line, either its value or the error as text. That keeps the lines in step
  // with `cases`, so a failure shows at its own place and the later ones still run. A syntax error
  // is different: it would stop them all, as they form one script.
  const before = `${awake}\n${cases.map(([code]) => `try { console.log(${code}) } catch (error) { console.log(String(error)) }`).join('\n')}
    clearTimeout(waiting)`
  const { scripts } = (await send(url, { scripts: { before } })).result
  expect(scripts!.console.map(({ messages }) => messages[0])).toEqual(cases.map(([, value]) => value))
})
