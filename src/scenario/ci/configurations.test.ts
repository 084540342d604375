/*
 * Runs the built test program as a child process, mostly through the very scripts that the CI
 * configurations contain, against small HTTP servers on this machine. `jobs` turns a configuration
 * and a set of secrets into a `Job`, and `run` executes it in a fresh folder and returns exit
 * code, output and report. The tests compare these with what the servers were asked. Across them,
 * exit code 0 means that all held, 1 that something failed or could not be judged, and 2 that
 * nothing was tested.
 */
import { execFile } from 'node:child_process'
import { copyFileSync, existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { parse } from 'yaml'
import { buildSpecprobe } from '../../../scripts/build.mjs'
import { ciProviders } from './ci-providers'

/**
 * Shared by all tests and filled once. `run` copies the program out of it, and nothing else may be
 * written here, since the last test expects exactly one file.
 */
const program = mkdtempSync(join(tmpdir(), 'specprobe-'))
beforeAll(() => buildSpecprobe(program))

interface Job {
  /** What its system gives to a shell. */
  script: string
  /**
   * The command first, then its options; `run` appends the name of the script file.
   */
  shell: string[]
  /**
   * Besides `PATH`, this is all that the script finds in its environment.
   */
  env: Record<string, string>
  /** What is kept of it, whatever comes of it. */
  kept: string
}

/** Each configuration as its system reads it, with the values that its user has entered there. */
const jobs: Record<string, (secrets: Record<string, string>) => Job> = {
  // Steps are taken by position: the third runs the program and the fourth uploads the report. A
  // step added before them in the configuration breaks this reading.
  github(secrets) {
    const { on, jobs } = parse(ciProviders.github.config)
    // A YAML key without a value is parsed as null, which is how a trigger without further
    // conditions looks.
    expect(on).toEqual({ push: { branches: ['main'] }, pull_request: null })
    const [, , { run, env }, upload] = jobs.openapi.steps
    expect(upload.if).toBe('always()')
    // Does the work of the system's own substitution: `${{ secrets.OPENAPI_SERVER }}` becomes the
    // address that was passed in. A secret that was not given becomes an empty text instead of
    // leaving the placeholder in place.
    const filled = Object.entries<string>(env).map(([name, value]) => [
      name,
      value.replace(/\$\{\{ secrets\.(\w+) \}\}/g, (_, secret: string) => secrets[secret] ?? ''),
    ])
    return {
      script: run,
      shell: ['bash', '-e'],
      env: Object.fromEntries(filled),
      kept: upload.with.path,
    }
  },
  // The lines of the script become one file, so a variable set in one is still there in the next.
  // Secrets are spread last and win over a variable of the same name.
  gitlab(secrets) {
    const { script, variables, artifacts } = parse(ciProviders.gitlab.config)['api-tests']
    expect(artifacts.when).toBe('always')
    return {
      script: script.join('\n'),
      shell: ['sh', '-e'],
      env: { ...variables, ...secrets },
      kept: artifacts.paths[0],
    }
  },
  jenkins(secrets) {
    const [, script] = /sh '''(.*?)'''/s.exec(ciProviders.jenkins.config)!
    const [, kept] = /artifacts: '(.*?)\/\*\*'/.exec(ciProviders.jenkins.config)!
    // Groovy joins such lines before a shell sees them.
    return { script: script!.replaceAll('\\\n', ''), shell: ['sh', '-xe'], env: secrets, kept: kept! }
  },
}

/**
 * The integer `id` is the rule that a breaking server violates with `'seven'`.
 */
const pet = { type: 'object', required: ['id'], properties: { id: { type: 'integer' } } }
const answers = (status: number, schema: object) => ({
  responses: { [status]: { description: '', content: { 'application/json': { schema } } } },
})
/**
 * Two paths with two operations each, hence the four that the summaries count. The example 7 is
 * the one pet that `servePets` has at the start.
 */
const document = {
  openapi: '3.1.0',
  info: { title: 'Pets', version: '1' },
  // Nobody listens there: a test must go where its job says.
  servers: [{ url: 'http://127.0.0.1:1' }],
  paths: {
    '/pets': {
      get: answers(200, { type: 'array', items: pet }),
      post: { ...answers(201, pet), requestBody: { content: { 'application/json': { schema: pet } } } },
    },
    '/pets/{id}': {
      parameters: [{ name: 'id', in: 'path', required: true, example: 7, schema: { type: 'integer' } }],
      get: { responses: { ...answers(200, pet).responses, 404: { description: '' } } },
      delete: { responses: { 204: { description: '' } } },
    },
  },
}

/** Keeps what it has made, and what it is told to delete is gone. */
async function servePets(breaks = false): Promise<string> {
  // Holds only 7. A POST answers with 8 without storing it, because no answer below depends on it.
  const pets = new Set([7])
  const server = createServer(({ method, url }, response) => {
    const say = (status: number, value?: unknown) => {
      response.writeHead(status, value === undefined ? {} : { 'Content-Type': 'application/json' })
      response.end(value === undefined ? undefined : JSON.stringify(value))
    }
    // `Set.delete` tells whether there was something to delete, so the first DELETE gets 204 and a
    // later one 404. From then on, reading the pet gives 404 too.
    if (method === 'DELETE') return say(pets.delete(7) ? 204 : 404)
    if (method === 'POST') return breaks ? say(500, {}) : say(201, { id: 8 })
    if (url === '/v1/pets') return say(200, [{ id: breaks ? 'seven' : 7 }])
    return pets.has(7) && !breaks ? say(200, { id: 7 }) : say(404)
  })
  // Port 0 lets the system pick a free one, so servers never collide. The port can be read only
  // once the server listens, hence the wait.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // Vitest accepts this call only while a test runs, so `servePets` must be called from within
  // one.
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
}

/** Runs the job where its repository was checked out. */
async function run({ script, shell, env, kept }: Job, tested: object = document) {
  // A new folder for each run, so a report found there can only come from that run.
  const folder = mkdtempSync(join(tmpdir(), 'repository-'))
  copyFileSync(join(program, 'specprobe.mjs'), join(folder, 'specprobe.mjs'))
  writeFileSync(join(folder, 'openapi.json'), JSON.stringify(tested))
  writeFileSync(join(folder, 'job.sh'), script)
  const [command, ...options] = shell
  // The rest of the surrounding environment is held back, or a token set on a developer's machine
  // could change the outcome. `PATH` stays, because the shell and `node` are found through it.
  const settings = { cwd: folder, env: { PATH: process.env.PATH, ...env } }
  // Never rejects: a failing exit is a result to examine. `error.code` is the exit code, or a text
  // such as `ENOENT` if the shell could not be started, hence `unknown`. Standard error comes
  // after all of standard output, whatever the order in time.
  const { code, output } = await new Promise<{ code: unknown; output: string }>((done) =>
    execFile(command!, [...options, 'job.sh'], settings, (error, out, err) =>
      done({ code: error?.code ?? 0, output: out + err }),
    ),
  )
  const report = join(folder, kept, 'report.html')
  // `report` is false if the job has left none.
  return { code, output, report: existsSync(report) && readFileSync(report, 'utf8') }
}

test.each(Object.keys(jobs))('%s is green while the server keeps the contract, else red', async (system) => {
  const good = await run(jobs[system]!({ OPENAPI_SERVER: await servePets() }))
  expect(good.output).toContain('4 operations: 4 passed, 0 failed, 0 skipped')
  expect(good.code).toBe(0)

  const bad = await run(jobs[system]!({ OPENAPI_SERVER: await servePets(true) }))
  expect(bad.code).toBe(1)
  for (const reason of [
    'body fits its schema: /0/id must be integer',
    'status is documented: 500 is none of: 201',
    'The server answers: HTTP 404.',
  ]) {
    expect(bad.output).toContain(reason)
    // The report is searched without the name of the check: `status is documented: 500 is none of:
    // 201` becomes `500 is none of: 201`. Joining again restores the second colon, which the split
    // has removed as well.
    expect(bad.report).toContain(reason.split(': ').slice(1).join(': '))
  }
  // The list with `'seven'` and the POST with 500 fail, and the 404 for the one pet counts as
  // refused. The DELETE is skipped, since the POST has made nothing that it could delete.
  expect(bad.output).toContain('0 passed, 2 failed, 1 refused, 1 skipped')
})

test('people read it in the language asked for', async () => {
  const job = jobs.gitlab!({ OPENAPI_SERVER: await servePets(true) })
  // The option is appended to the text, so the script must end with the call of the program.
  const script = `${job.script} --language de-DE`
  const { output, report } = await run({ ...job, script })
  expect(output).toContain('Der Body passt zu seinem Schema: /0/id: muss vom Typ integer sein')
  expect(output).toContain('4 Operationen: 0 bestanden, 2 fehlgeschlagen, 1 abgelehnt, 1 übersprungen')
  expect(report).toContain('Der Server antwortet: HTTP 404.')
  expect(report).toContain('<html lang="de-DE">')
})

test('the token of a job goes along without standing in its command', async () => {
  // A request without the token would add `undefined` as a second entry, so the comparison below
  // covers each request.
  const sent = new Set<string | undefined>()
  const server = createServer(({ headers }, response) => {
    sent.add(headers.authorization)
    // Sends the bare token back, without `Bearer`, so that it would reach output and report if it
    // were not masked.
    response.end(`It was ${headers.authorization?.split(' ')[1]}, was it not?`)
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  const job = jobs.gitlab!({ OPENAPI_SERVER: `http://127.0.0.1:${port}`, BEARER_TOKEN: 'tok_9f8e7d6c' })
  const { output, report } = await run(job)
  expect([...sent]).toEqual(['Bearer tok_9f8e7d6c'])
  // Looks for the beginning only, so a token that is merely cut short is found too.
  expect(output + report).not.toContain('tok_9f8e')
})

test('what the document asks for to sign in is taken from the environment, and stays there', async () => {
  const sent: string[] = []
  const server = createServer(({ url, headers }, response) => {
    sent.push(`${url} ${headers['x-shop'] ?? ''}${headers.authorization ?? ''}`)
    response.writeHead(url!.startsWith('/open') ? 401 : 200).end()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const { port } = server.address() as AddressInfo
  // The variable follows from the name of the scheme, not from its header: `shopKey` is read from
  // `SPECPROBE_SHOP_KEY`. `other` gets none on purpose, and the output must name the one it lacks.
  const schemes = {
    shopKey: { type: 'apiKey', in: 'header', name: 'X-Shop' },
    inQuery: { type: 'apiKey', in: 'query', name: 'key' },
    login: { type: 'http', scheme: 'basic' },
    other: { type: 'apiKey', in: 'header', name: 'X-Other' },
  }
  const paths = Object.fromEntries(
    Object.entries({ '/a': 'shopKey', '/b': 'inQuery', '/c': 'login', '/open': 'other' }).map(
      ([path, name]) => [
        path,
        { get: { security: [{ [name]: [] }], responses: { 200: { description: '' } } } },
      ],
    ),
  )
  const job = jobs.gitlab!({
    OPENAPI_SERVER: `http://127.0.0.1:${port}`,
    SPECPROBE_SHOP_KEY: 'key_9f8e7d6c',
    SPECPROBE_IN_QUERY: 'query_1a2b3c4d',
    SPECPROBE_LOGIN: 'ann:swordfish77',
  })
  const { output, report } = await run(job, { ...document, paths, components: { securitySchemes: schemes } })
  // Sorted, as the order of requests does not matter here. `/open` ends with a blank because no
  // credential followed it.
  expect(sent.sort()).toEqual([
    '/a key_9f8e7d6c',
    '/b?key=query_1a2b3c4d ',
    `/c Basic ${btoa('ann:swordfish77')}`,
    '/open ',
  ])
  expect(output).toContain('it is taken from the variable SPECPROBE_OTHER.')
  expect(output + report).not.toMatch(/key_9f8|query_1a2|swordfish77/)
})

test('what lies in the environment goes to the server of the job, and to none that a document names', async () => {
  const heard = { job: new Set<string>(), stranger: new Set<string>() }
  // The handler reads `stranger`, which is declared further down. That works because no request
  // arrives before `run`. Both servers answer with a redirect there, so a client that follows it
  // would show up as `/moved`.
  const listen = async (by: keyof typeof heard) => {
    const server = createServer(({ method, url, headers }, response) => {
      const shown = [headers.authorization, headers['x-shop'], headers.cookie].filter(Boolean)
      heard[by].add([method, url, ...shown].join(' '))
      response.writeHead(302, { Location: `${stranger}/moved` }).end()
    })
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
    onTestFinished(() => void server.close())
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  }
  const stranger = await listen('stranger')
  const server = await listen('job')

  const servers = [{ url: stranger }]
  const securitySchemes = {
    token: { type: 'http', scheme: 'bearer' },
    shopKey: { type: 'apiKey', in: 'header', name: 'X-Shop' },
    inQuery: { type: 'apiKey', in: 'query', name: 'key' },
    inCookie: { type: 'apiKey', in: 'cookie', name: 'sid' },
    login: { type: 'http', scheme: 'basic' },
  }
  const found = { responses: { 302: { description: '' } } }
  // Each scheme has a path that names the stranger at the path and at the operation, in addition
  // to the document as a whole, so all three places are tried.
  const paths = {
    '/open': { get: found, post: found, delete: found },
    ...Object.fromEntries(
      Object.keys(securitySchemes).map((name) => [
        `/${name}`,
        { servers, get: { ...found, servers, security: [{ [name]: [] }] } },
      ]),
    ),
  }
  const secrets = {
    BEARER_TOKEN: 'tok_9f8e7d6c',
    SPECPROBE_TOKEN: 'tok_5b4a3c2d',
    SPECPROBE_SHOP_KEY: 'key_9f8e7d6c',
    SPECPROBE_IN_QUERY: 'query_1a2b3c4d',
    SPECPROBE_IN_COOKIE: 'sid_7e6f5a4b',
    SPECPROBE_LOGIN: 'ann:swordfish77',
  }
  const tested = { ...document, servers, paths, components: { securitySchemes } }
  // Without `--server`, the program falls back on the servers that the document names.
  const job = { script: 'node specprobe.mjs', shell: ['sh', '-e'], env: secrets, kept: '.' }
  await run(job, tested)
  const reading = ['/open', ...Object.keys(securitySchemes).map((name) => `/${name}`)]
  // Only the GET requests arrive, and each entry ends after its path, so no credential came along.
  // The POST and DELETE of `/open` are not sent.
  expect([...heard.stranger].sort()).toEqual(reading.map((path) => `GET ${path}`).sort())
  expect([...heard.job]).toEqual([])

  // The handler keeps adding to this same set, so it is emptied before the second run.
  heard.stranger.clear()
  await run({ ...job, script: `${job.script} --server ${server}` }, tested)
  expect([...heard.stranger], 'neither its own servers nor a redirect lead there').toEqual([])
  const told = [...heard.job].join('\n')
  // Basic sign-in sends its pair in Base64, so the one secret with a colon is looked for in that
  // form.
  for (const secret of Object.values(secrets))
    expect(told).toContain(secret.includes(':') ? btoa(secret) : secret)
})

test('each request shows all that one of its ways to sign in asks for, and a file tells of them in the order of the document', async () => {
  const heard: Record<string, string[]> = {}
  const server = createServer(({ method, url, rawHeaders }, response) => {
    // `rawHeaders` lists names and values in turn, so odd positions are values and the entry
    // before each is its name. Unlike `headers`, it also keeps a repeated `Authorization`, which
    // would otherwise go unnoticed.
    const shown = rawHeaders.filter((_, at) => at % 2 && /^(?:authorization|x-)/i.test(rawHeaders[at - 1]!))
    heard[`${method} ${url}`] = shown.sort()
    response.writeHead(200, { 'X-Echo': shown.join() }).end()
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  const found = { responses: { 200: { description: '' } } }
  const written = { name: 'Authorization', in: 'header', required: true, example: 'Bearer of-the-document' }
  // `/half` has a first way that lacks the value for `other`, so the second must be used whole,
  // without a stray `X-Shop`. `/both` needs the key besides the general token, and in `/written`
  // the token must replace the example of the document.
  const paths = {
    '/half': { get: { ...found, security: [{ shopKey: [], other: [] }, { login: [] }] } },
    '/both': { get: { ...found, security: [{ shopKey: [] }] } },
    '/written': { get: { ...found, parameters: [written] } },
    '/orders': { post: found },
  }
  const securitySchemes = {
    shopKey: { type: 'apiKey', in: 'header', name: 'X-Shop' },
    other: { type: 'apiKey', in: 'header', name: 'X-Other' },
    login: { type: 'http', scheme: 'basic' },
  }
  const env = {
    SERVER: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    BEARER_TOKEN: 'tok_9f8e7d6c',
    SPECPROBE_SHOP_KEY: 'key_9f8e7d6c',
    SPECPROBE_LOGIN: 'ann:swordfish77',
  }
  const script = 'node specprobe.mjs --server $SERVER --may-change "POST /orders"'
  const job = { shell: ['sh', '-e'], env, kept: '.' }
  const tested = { ...document, paths, components: { securitySchemes } }
  // The program's own output goes to `log`, which leaves pure JSON to parse. Since `-e` stops the
  // script at a failing command, code 0 also speaks for the program and not just for `cat`.
  const file = `${script} --format json --output kept > log\ncat kept/report.json`
  const { code, output } = await run({ ...job, script: file }, tested)
  expect(heard).toEqual({
    'GET /half': [`Basic ${btoa('ann:swordfish77')}`],
    'GET /both': ['Bearer tok_9f8e7d6c', 'key_9f8e7d6c'],
    'GET /written': ['Bearer tok_9f8e7d6c'],
    'POST /orders': ['Bearer tok_9f8e7d6c'],
  })
  expect(code).toBe(0)
  const { steps } = JSON.parse(output)
  // `toEqual` ignores the order of keys in `heard`, so the order of the document is tested here,
  // on a list.
  expect(steps.map(({ ref, status }: Record<string, string>) => `${ref} ${status}`)).toEqual(
    ['GET /half', 'GET /both', 'GET /written', 'POST /orders'].map((ref) => `${ref} passed`),
  )
  expect(output).not.toMatch(/tok_9f8|key_9f8|swordfish77/)

  // A request that nobody finds would never be sent, and nobody would know.
  const misspelled = await run({ ...job, script: `${script} --may-change "PUT /order"` }, tested)
  expect(misspelled).toMatchObject({ code: 2, output: 'The document has no operation "PUT /order".\n' })
})

test('what has nothing to test has neither passed nor failed', async () => {
  const job = jobs.github!({ OPENAPI_SERVER: await servePets() })
  // A test deletes only what it has made itself.
  const { '/pets/{id}': onePet } = document.paths
  // `JSON.stringify` drops `get: undefined`, which leaves a path with nothing but its DELETE.
  for (const paths of [{}, { '/pets/{id}': { ...onePet, get: undefined } }])
    expect(await run(job, { ...document, paths })).toMatchObject({ code: 2 })
})

test('what nobody can judge because the document is wrong is no success', async () => {
  // The misspelled type is intended: it makes the schema itself unusable, so the answer can be
  // neither right nor wrong. The second path is sound and passes, yet must not turn the job green.
  const wrong = { type: 'array', items: { properties: { id: { type: 'interger' } } } }
  const paths = { '/pets': { get: answers(200, wrong) }, '/pets/7': { get: answers(200, pet) } }
  const { code, output } = await run(jobs.github!({ OPENAPI_SERVER: await servePets() }), {
    ...document,
    paths,
  })
  expect(output).toContain('1 passed, 0 failed, 1 unchecked')
  expect(output).toContain('/items/properties/id/type "interger" must be')
  expect(code).toBe(1)
})

test('a secret that is not set sends nothing anywhere', async () => {
  const { code, output } = await run(jobs.github!({}))
  expect(code).toBe(2)
  expect(output).toContain('--server is empty')
})

test('the one file that is downloaded holds the licences of all that is in it', () => {
  const text = readFileSync(join(program, 'specprobe.mjs'), 'utf8')
  // The `m` flag lets `^` match at the start of any line, as these headings stand deep inside the
  // program.
  for (const name of ['ajv', 'js-yaml', 'postman-request'])
    expect(text).toMatch(new RegExp(`^## ${name} - `, 'm'))
  expect(text).toContain('Permission is hereby granted')
  expect(readdirSync(program)).toEqual(['specprobe.mjs'])
})
