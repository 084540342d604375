/*
 * Runs convertSource on Postman collections and on texts with curl commands and checks its two
 * results. One is the document, which may be passed on and must hold no secrets; the other,
 * "beside", keeps the requests, variables and open tasks needed for sending. Two fixtures are
 * compared as a whole with the written YAML, and a third is searched for lost requests. The
 * remaining tests build small inputs in place, so that an expectation can be read next to what
 * causes it.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fillBraces } from '../../base/names-in-braces'
import { isRecord } from '../../base/record'
import type { Operation, Parameter } from '../document'
import { listOperations } from '../path-item'
import { findOperation } from '../reading/operations'
import { convertSource } from './convert-source'
import { writeOpenApi32 } from './write-openapi32'

/**
 * Resolved from the folder of this module, so the tests can be started from any working directory.
 */
const fixture = (name: string) => readFileSync(join(import.meta.dirname, 'fixtures', name), 'utf8')

// A row holds the kind, the input, the expected YAML, the number of requests and the warnings. The
// warnings have to match in number, order and wording. A warning about requests names five at most
// and counts the others: "(+2)" after five names means seven requests.
test.each([
  [
    'postman' as const,
    'shop.json',
    'shop.yaml',
    9,
    [
      'Credentials were left out; the document only says which kind a request needs: List orders, Add item, Upload, Replace, Find product (+2).',
      'Variables of server addresses have no value here: set a default, or choose an environment: region.',
      'Scripts are not part of a document: List orders, Add item, Add gift, Upload, Replace (+4).',
      'Requests with the same method and path share one operation: POST /orders/{orderId}/items.',
      'Files are not part of a document and have to be chosen again: Upload, Replace.',
      'Define these variables in an environment before you send requests: count, sku, shop.password, shop.password_2, shop.password_3.',
    ],
  ],
  [
    'curl' as const,
    'commands.sh',
    'commands.yaml',
    10,
    [
      'Credentials were left out; the document only says which kind a request needs: Add a pet, Find pets, POST /v1/pets/{id}/photo.',
      'Files are not part of a document and have to be chosen again: POST /v1/pets/{id}/photo, PUT /backups/today, PUT /backups/older.',
      'Define these variables in an environment before you send requests: curl-requests.password_2, date, ID.',
    ],
  ],
])('%s: %s becomes %s', async (kind, source, document, requestCount, warnings) => {
  const text = fixture(source)
  const converted = convertSource(kind, text)
  const written = await writeOpenApi32(converted.document, text)
  // The comparison is exact, so a different order of keys or another way of quoting in the YAML
  // fails as well.
  expect(written).toBe(fixture(document))
  // The comparison above would also pass if the expected file itself held a secret, for example
  // after it was written anew from a wrong result. This check fails even then.
  expect(written).not.toMatch(/(?:curl|collection)-secret/)
  expect(converted).toMatchObject({ requestCount, warnings })
})

test('no request of a collection is lost', async () => {
  const text = fixture('library.json')
  const { document, requestCount } = convertSource('postman', text)
  // The text is not looked at here; the call is awaited so that a document that cannot be written
  // fails the test.
  await writeOpenApi32(document, text)
  const operations = Object.values(document.paths!).flatMap(listOperations)
  // Requests that share an operation are told apart in its description, so a name may stand there
  // instead of in the summary. Joining both as JSON gives one text to search and copes with a
  // missing description, which becomes null.
  const found = operations.map(([, operation]) => JSON.stringify([operation.summary, operation.description]))
  const names: string[] = []
  // Folders nest through "item". A request has no such list, so the call for it gets undefined,
  // loops over nothing and ends the descent.
  const visit = (items: unknown) => {
    for (const item of Array.isArray(items) ? items.filter(isRecord) : []) {
      if (item.request) names.push(String(item.name))
      visit(item.item)
    }
  }
  visit(JSON.parse(text).item)
  expect(requestCount).toBe(names.length)
  // Comparing a list of the missing names with an empty one makes a failure say which requests
  // were lost.
  expect(names.filter((name) => !found.some((texts) => texts.includes(name)))).toEqual([])
})

test('other writers leave out, or write as texts, what Postman writes as objects', async () => {
  const collection = {
    info: {
      name: 'Odd',
      version: { major: 2 },
      schema: 'https://schema.getpostman.com/json/collection/v2.0.0/',
    },
    auth: { type: 'basic', basic: { username: 'me', password: 's3cret' } },
    variable: [{ key: 'piece', value: '/v1/{{tenant}}/' }],
    item: [
      { name: 'Text', request: 'localhost:3000/a?b' },
      {
        request: {
          url: { protocol: 'https', host: ['a', 'example'], port: '81', path: ['x', { value: 'y' }] },
        },
      },
      {
        name: null,
        request: { method: 'GET', url: null, header: null, body: null, description: null },
        response: null,
      },
      {
        name: 'Bad',
        request: { method: 'no method', url: 'http://localhost:3000/a', body: { mode: 'new' } },
      },
      {
        name: 'Typing errors',
        request: {
          url: 'http://localhost:3000/{{piece}}/{{id}/{{',
          header: [{ key: 'Cookie', value: 'theme=dark; 5f2b' }],
        },
        response: [{ name: 'Gone', code: '404' }],
      },
      { name: 'Empty folder', item: [] },
      null,
    ],
  }
  // The collection goes in as text, as it would from a file, so the null entries reach the
  // converter as JSON nulls.
  const { document, requestCount, warnings } = convertSource('postman', JSON.stringify(collection))
  await writeOpenApi32(document, '')
  // The folder without items and the null entry do not count, while the request without a name and
  // the one with nothing but nulls do.
  expect(requestCount).toBe(5)
  // Five requests give four paths, because "Bad" falls back to GET and so joins "Text" at /a. A
  // missing address becomes "/". In the last path the variable "piece" is replaced by its value,
  // whose own variable "tenant" becomes a parameter, and the doubled slashes collapse. Of "{{id}"
  // the inner pair is a parameter and the surplus brace is escaped as %7B; the unclosed "{{" is
  // escaped entirely.
  expect(Object.keys(document.paths!)).toEqual(['/a', '/x/y', '/', '/v1/{tenant}/%7B{id}/%7B%7B'])
  // Arrays have to match in length even here. The list of three parameters therefore also says
  // that the cookie part "5f2b", which has no equals sign, yields none. The version object with
  // only a major number is filled up to 2.0.0, and the status given as the text "404" works like a
  // number.
  expect(document).toMatchObject({
    info: { version: '2.0.0' },
    servers: [{ url: 'http://localhost:3000' }],
    paths: {
      '/v1/{tenant}/%7B{id}/%7B%7B': {
        get: {
          parameters: [{ name: 'tenant' }, { name: 'id' }, { name: 'theme' }],
          responses: { 404: { description: 'Gone' } },
        },
      },
    },
    components: { securitySchemes: { basicAuth: { type: 'http', scheme: 'basic' } } },
  })
  // Other warnings may occur beside these three, and their order does not matter.
  expect(warnings).toEqual(
    expect.arrayContaining([
      'Unusable methods were replaced by GET: Bad.',
      'Bodies of the kind "new" were left out: Bad.',
      'Requests with the same method and path share one operation: GET /a.',
    ]),
  )
})

/**
 * The apostrophe and the space are there on purpose: an apostrophe ends a quotation in single
 * quotes, and a space outside of quotes splits a word. A command that is unquoted wrongly loses
 * one of them.
 */
const wanted = { path: '/pets', method: 'post', query: ['q'], example: { a: "it's", b: 'x y' } }

test.each([
  ['a Unix shell', String.raw`curl 'https://a.example/pets?q=1' --data-raw '{"a":"it'\''s","b":"x y"}'`],
  [
    'a Unix shell with escapes',
    String.raw`curl 'https://a.example/pets?q=1' --data-raw $'{"a":"it\'s","b":"x\u0020y"}'`,
  ],
  ['double quotes', String.raw`curl "https://a.example/pets?q=1" -d "{\"a\":\"it's\",\"b\":\"x y\"}"`],
  [
    'the Windows prompt',
    'curl ^"https://a.example/pets?q=1^" ^\r\n  --data-raw ^"^{^\\^"a^\\^":^\\^"it\'s^\\^",^\\^"b^\\^":^\\^"x y^\\^"^}^"',
  ],
  [
    'an old Windows prompt',
    'curl "https://a.example/pets?q=1" ^\n --data "{\\"a\\":\\"it\'s\\",\\"b\\":\\"x y\\"}"',
  ],
  [
    'an older browser on Windows',
    'curl "https://a.example/pets?q=1" ^\r\n  --data-raw "^{^\\^"a^\\^":^\\^"it\'s^\\^",^\\^"b^\\^":^\\^"x y^\\^"^}" ^\r\n  --compressed',
  ],
  ['a page with gaps', `curl -d '{"a":"it\\u0027s","b":"x y"}'\n\n  https://a.example/pets?q=1`],
  ['PowerShell', 'curl.exe `\n  -d \'{"a":"it\\u0027s","b":"x y"}\' `\n "https://a.example/pets?q=1"'],
  [
    'a prompt, a path and joined options',
    `$ /usr/bin/curl -sXPOST -d'{"a":"it\\u0027s","b":"x y"}' a.example/pets?q=1`,
  ],
  [
    'PowerShell with escapes',
    String.raw`curl.exe -d '{\"a\":\"it\u0027s\",\"b\":\"x y\"}' a.example/pets?q=1`,
  ],
  ['a Windows prompt with doubled quotes', 'curl -d "{""a"":""it\'s"",""b"":""x y""}" a.example/pets?q=1'],
  ['a word processor', "curl –X POST “https://a.example/pets?q=1” —data ‘{“a”: “it's”, “b”: “x y”}’"],
  [
    'a web page that lost the line ends',
    `me@host:~$ curl\u00a0a.example/pets?q=1 \\ \n> -X POST\n  -d '{"a":"it\\u0027s","b":"x y"}'`,
  ],
  ['a line in Markdown', '`curl a.example/pets?q=1 -d \'{"a":"it\\u0027s","b":"x y"}\'`'],
  ['a here-string', `curl a.example/pets?q=1 -d @- <<< '{"a":"it\\u0027s","b":"x y"}'`],
  ['another command', `ID=$(curl -d '{"a":"it\\u0027s","b":"x y"}' a.example/pets?q=1 | jq .id)`],
])('the same request from %s', (_, command) => {
  const { document } = convertSource('curl', command)
  const [[path, pathItem]] = Object.entries(document.paths!) as [[string, unknown]]
  const [[method, operation]] = listOperations(pathItem) as [ReturnType<typeof listOperations>[0]]
  const query = (operation.parameters as Parameter[]).map(({ name }) => name)
  // The example is the parsed value, so the gaps within the JSON text do not matter. It is looked
  // up as application/json although no command names a type: the converter goes by the look of the
  // body, where curl by itself would announce a form.
  const example = operation.requestBody?.content?.['application/json']?.example
  expect({ path, method, query, example }).toEqual(wanted)
})

// With -g curl takes braces as they stand, otherwise as a list of alternatives. In either case a
// name in braces becomes a path parameter here, whereas "{1,2}" is no name and is escaped.
test.each([
  ['curl -g "a.example/a{1,2}.txt"', '/a%7B1,2%7D.txt'],
  ['curl -sg "a.example/{id}/{{part}}"', '/{id}/{part}'],
  ['curl "a.example/pets/{id}"', '/pets/{id}'],
  // A variable is named after what the command does, not after its key.
  ['curl "a.example/$(openssl dgst -hmac k3y)"', '/{openssl-dgst}'],
])('the braces of %s', (command, path) => {
  expect(Object.keys(convertSource('curl', command).document.paths!)).toEqual([path])
})

// Quotes around the end word tell a shell not to replace anything in the lines that follow.
// Without them $price is a shell variable and becomes {{price}}; with them it is plain text and
// stays.
test.each([
  ['END', '{{price}}'],
  ['"END"', '$price'],
])('what a shell takes as it stands holds no variable: <<%s', (end, price) => {
  const command = `curl a.example/b --json @- <<${end}\n{"price": "$price"}\nEND`
  // The operation is found under "post" because --json sends data, without any -X.
  const { requestBody } = convertSource('curl', command).document.paths!['/b']!.post as Operation
  expect(requestBody!.content!['application/json']!.example).toEqual({ price })
})

// With name@file, curl reads the value of the field from a file, which the command does not
// contain, so the name of the file serves as the variable. With "@-" it reads the standard input,
// and that is known here: the here-string. The shell adds a line end to it, hence "x=y\n", and the
// equals sign inside does not split the value again.
test('a field whose value lies in a file waits for it as a variable', () => {
  const { document, warnings } = convertSource(
    'curl',
    "curl a.example/b --data-urlencode note@a.txt --data-urlencode text@- <<< 'x=y'",
  )
  const { requestBody } = document.paths!['/b']!.post as Operation
  expect(requestBody!.content!['application/x-www-form-urlencoded']!.example).toEqual({
    note: '{{a.txt}}',
    text: 'x=y\n',
  })
  expect(warnings).toEqual(['Define these variables in an environment before you send requests: a.txt.'])
})

test('each request keeps its own values, under its name', () => {
  // Without a third argument the header list holds an empty object, which must not turn up as a
  // parameter.
  const request = (name: string, url: string, header = {}) => ({
    name,
    request: { method: 'GET', url, header: [header] },
  })
  // Eight are more than the five names that a warning about requests lists. Variables have to be
  // defined one by one, so their warning must not be cut short.
  const names = Array.from({ length: 8 }, (_, index) => `variable${index}`)
  const { document, warnings } = convertSource(
    'postman',
    JSON.stringify({
      info: { name: 'Pets' },
      item: [
        request('Page', 'http://a/pets/1?pageToken=x1&token_type=bearer', { key: 'X-Sort', value: 'name' }),
        request('Search', 'http://a/pets/2?q=cat&max_tokens=5'),
        request('Variables', `http://a/b?${names.map((name) => `${name}={{${name}}}`).join('&')}`),
      ],
    }),
  )
  const { description, parameters } = document.paths!['/pets/{id}']!.get as Operation
  // /pets/1 and /pets/2 become one path, and only this text still says which values were sent
  // together. Names like pageToken or max_tokens sound like credentials, but their values here are
  // ordinary and have to stay.
  expect(description).toBe(
    '- **Page** (`id=1`, `pageToken=x1`, `token_type=bearer`, `X-Sort=name`)\n- **Search** (`id=2`, `q=cat`, `max_tokens=5`)',
  )
  // Examples come from the first request alone. "q" and "max_tokens" are sent only by the second,
  // so they are listed without one. The "1" from the address is read as a number.
  expect(parameters!.map(({ name, example }) => [name, example])).toEqual([
    ['id', 1],
    ['pageToken', 'x1'],
    ['token_type', 'bearer'],
    ['X-Sort', 'name'],
    ['q', undefined],
    ['max_tokens', undefined],
  ])
  expect(warnings).toContain(
    `Define these variables in an environment before you send requests: ${names.join(', ')}.`,
  )
})

test('what requests sign in with has to be defined, too, unless a script fetches it', () => {
  // The script takes the session from a response and stores it, so nobody has to define that
  // variable by hand.
  const exec = ["pm.environment.set('session', pm.response.json().session)"]
  const signedIn = (name: string, variable: string, event: unknown[] = []) => ({
    name,
    event,
    request: {
      method: 'GET',
      url: `http://a/${name}`,
      auth: { type: 'bearer', bearer: [{ key: 'token', value: `{{${variable}}}` }] },
    },
  })
  const item = [
    signedIn('books', 'token'),
    signedIn('me', 'session'),
    signedIn('login', '$guid', [{ listen: 'test', script: { exec } }]),
  ]
  const { beside } = convertSource('postman', JSON.stringify({ info: { name: 'Shop' }, item }))
  // Three variables are used for signing in, and one remains to be defined: "session" is set by
  // the script of the login request, and "$guid" is one that Postman generates itself.
  expect(beside.tasks.flatMap(({ names }) => names)).toEqual(['token'])
})

test('a request keeps what its document has no place for', () => {
  const script = (listen: string, ...exec: string[]) => ({ listen, script: { exec } })
  const request = (name: string, more: object, event: unknown[] = []) => ({
    name,
    event,
    request: { method: 'POST', url: `http://a/${name}`, ...more },
  })
  // The same name occurs once switched on and once switched off, so a field cannot be found again
  // by its name alone.
  const off = [
    { key: 'limit', value: '20', disabled: true },
    { key: 'sort', value: 'name' },
    { key: 'sort', value: 'age', disabled: true },
  ]
  // {{count}} stands without quotes, so the text is no valid JSON until the variable is filled in.
  // The body below with {{$timestamp}} is of the same sort. Both have to get through the
  // conversion as text.
  const query = { mode: 'graphql', graphql: { query: '{ me }', variables: '{"n": {{count}}}' } }
  const at = '{"at": {{$timestamp}}}'
  const part = { key: 'pet', value: '{}', type: 'text', contentType: 'application/json' }
  const parts = { mode: 'formdata', formdata: [part, { key: 'off', value: '1', disabled: true }] }
  const after = ['const { token } = pm.response.json()', 'pm.collectionVariables.set("token", token)']
  const { document, beside, warnings } = convertSource(
    'postman',
    JSON.stringify({
      info: { name: 'Shop' },
      auth: { type: 'bearer', bearer: [{ key: 'token', value: '{{token}}' }] },
      variable: [
        { key: 'token', value: '' },
        { key: 'password', value: 's3cret' },
      ],
      item: [
        {
          name: 'Session',
          event: [script('test', 'const step = 2')],
          item: [
            request(
              'login',
              { auth: { type: 'noauth' }, body: { mode: 'raw', raw: '{"password": "{{password}}"}' } },
              [script('test', ...after), script('prerequest', 'const step = 0')],
            ),
          ],
        },
        request('list', {
          auth: null,
          url: { raw: 'http://a/list', query: off },
          body: { mode: 'raw', raw: at },
        }),
        request('query', { body: query }, [script('test', 'pm.test()')]),
        request('parts', { auth: { type: 'noauth' }, body: parts }),
      ],
      event: [script('test', 'const step = 1')],
    }),
  )
  // The requests come in the order of the collection, with those of a folder in the folder's
  // place.
  const [login, list, graph, form] = beside.requests
  // "noauth" switches off the sign-in of the collection, so auth is null here. The body keeps its
  // reference to the password instead of the value.
  expect(login).toMatchObject({
    path: '/login',
    method: 'POST',
    label: 'login',
    source: { auth: null, body: { text: '{"password": "{{password}}"}' } },
  })
  // Each has names of its own, those of the collection first, then those of its folder.
  expect(login!.source.scripts).toEqual({
    before: 'const step = 0',
    after: `// Shop\n{\nconst step = 1\n}\n\n// Session\n{\nconst step = 2\n}\n\n// login\n{\n${after.join('\n')}\n}`,
  })
  // The query string holds only what is sent, while the list beside it keeps the fields that are
  // switched off. An auth of null in the collection means that nothing was chosen, unlike
  // "noauth", so the bearer token of the collection applies.
  expect(list!.source).toMatchObject({
    querystring: 'sort=name',
    query: [{ name: 'limit', value: '20', disabled: true }, { name: 'sort' }, { name: 'sort' }],
    body: { text: at },
    auth: { signIn: { type: 'bearer', fields: { token: '{{token}}' } } },
  })
  // Postman stores the GraphQL variables as a text, but they are sent as an object: they are put
  // in without quotes around them, and the placeholder stays intact.
  expect(graph!.source.body).toMatchObject({ text: '{"query": "{ me }", "variables": {"n": {{count}}}}' })
  expect(form!.source.body).toMatchObject({
    fields: [
      { name: 'pet', mediaType: 'application/json' },
      { name: 'off', disabled: true },
    ],
  })
  // The document shows only what is sent: the field that is switched off is kept with the request
  // above but is missing from the example here.
  const shown = findOperation(document, { path: '/parts', method: 'post' })!.operation.requestBody!.content
  expect(shown!['multipart/form-data']).toMatchObject({ example: { pet: '{}' } })
  expect(shown!['multipart/form-data']!.example).not.toHaveProperty('off')
  // The token is marked as secret although its value is empty. The real password may stand here
  // because these variables are kept apart from the document.
  expect(beside.variables).toEqual([
    { name: 'token', value: '', secret: true },
    { name: 'password', value: 's3cret', secret: true },
  ])
  expect(beside.warnings).toEqual([])
  // Only "count" is left to define. The script of the login request sets the token, the password
  // has a value among the variables, and Postman fills in the timestamp. The warnings for the
  // document alone name the password as well, since that value does not travel with it.
  expect(beside.tasks).toEqual([
    { text: 'Define these variables in an environment before you send requests', names: ['count'] },
  ])
  // Whoever takes the document alone hears of the rest, too.
  expect(warnings).toEqual([
    'Credentials were left out; the document only says which kind a request needs: list, query.',
    'Scripts are not part of a document: login, list, query, parts.',
    'Define these variables in an environment before you send requests: password, count.',
  ])
})

test('a secret in a request becomes a variable, and what goes out stays the same', () => {
  // The password contains a quotation mark, escaped in the JSON text. Its plain value and its
  // spelling in the body therefore differ, which matters when the variable is filled in again
  // below.
  const login = { mode: 'raw', raw: '{"user": "me", "password": "h\\"4x0r-x9", "url": "db://u:p4ss@h/1"}' }
  const header = [
    { key: 'X-Api-Key', value: 'k3y-0f-mine' },
    { key: 'Cookie', value: 'theme=dark; sid={{sid}}' },
    { key: 'Authorization', value: 'Bearer {{token}}' },
  ]
  const { beside } = convertSource(
    'postman',
    JSON.stringify({
      info: { name: 'My shop' },
      item: [
        {
          name: 'Log in',
          request: { method: 'POST', url: 'http://me:pw@a/b?sig=x%2By1', header, body: login },
        },
      ],
    }),
  )
  const [{ source }] = beside.requests as [(typeof beside.requests)[0]]
  const kept = JSON.stringify(source)
  // Parts are searched for instead of whole values, so that a secret is also found when it is
  // escaped or cut. "dark" is among them because the value of a cookie is taken out whatever its
  // name.
  for (const secret of ['4x0r', 'k3y', 'p4ss', 'dark', ':pw@']) expect(kept).not.toContain(secret)
  const values = new Map(beside.variables.map(({ name, value }) => [name, value]))
  // Puts the values back in place of the variables, to show that nothing was lost. Names without a
  // value, such as {{sid}} and {{token}}, stay as they are, just as in the original headers.
  const filled = (text: string) => fillBraces(text, (name) => values.get(name))
  // The variable holds the plain password with a bare quotation mark, so the backslash is added by
  // hand before the comparison with the JSON text.
  expect(filled((source.body as { text: string }).text).replace('h"4', 'h\\"4')).toBe(login.raw)
  expect(source.headers.map(({ value }) => filled(value))).toEqual(header.map(({ value }) => value))
  // The variable holds the decoded value, so %2B from the address comes back as a plus sign.
  expect(filled(source.querystring!)).toBe('sig=x+y1')
  // The names start with that of the collection, "My shop" written as "my-shop", which keeps them
  // apart from variables of other collections.
  expect(beside.variables.every(({ name, secret }) => secret && name.startsWith('my-shop.'))).toBe(true)
})

test('secrets in addresses and within texts stay behind', () => {
  // One value is put into the description of the collection and of the request, the address, a
  // header, the body and a saved response, so a single search through the document covers all
  // these places.
  const secret = 'h7Gf53kLmn0Qh7Gf53kL'
  const { document } = convertSource(
    'postman',
    JSON.stringify({
      info: { name: 'Chat', description: `Log in with DB_PASS=${secret} first.` },
      item: [
        {
          name: 'Tell',
          request: {
            method: 'POST',
            url: `https://hooks.chat.test/services/T0001/B0001/${secret}`,
            description: `Or run: notify --token ${secret} --to me`,
            header: [{ key: 'X-Target', value: `Server=db;Password=${secret};Port=1` }],
            body: { mode: 'raw', raw: `{"text": "Server=db;Password=${secret};Port=1", "to": "me"}` },
          },
          response: [{ code: 200, name: 'OK', body: `{"note": "password: ${secret}", "id": 1}` }],
        },
      ],
    }),
  )
  expect(JSON.stringify(document)).not.toContain(secret)
  // Only the secret part of a text is replaced: server and port remain readable. In the address
  // the last segment becomes {token}, while "B0001" stays as it is.
  expect(document.paths!['/services/{id}/B0001/{token}']!.post).toMatchObject({
    requestBody: {
      content: {
        'application/json': { example: { text: 'Server=db;Password={{chat.secret}};Port=1', to: 'me' } },
      },
    },
  })
})

test('what browsers copy of an upload is a form again', () => {
  // The boundary is itself "--xy", and a delimiter line puts two more dashes before it, hence
  // "----xy". The part with a filename is a file even though nothing follows its headers, and the
  // other part, "1", is read as an integer.
  const { document } = convertSource(
    'curl',
    String.raw`curl 'https://a.example/b' -H 'content-type: multipart/form-data; boundary=--xy' -H 'sec-fetch-mode: cors' -H 'accept-language: de,en;q=0.9' \
      --data-raw $'----xy\r\nContent-Disposition: form-data; name="t"\r\n\r\n1\r\n----xy\r\nContent-Disposition: form-data; name="f"; filename="a.png"\r\n\r\n\r\n----xy--\r\n'`,
  )
  expect(document.paths).toMatchObject({
    '/b': {
      post: {
        requestBody: {
          content: {
            'multipart/form-data': {
              schema: {
                type: 'object',
                properties: { t: { type: 'integer' }, f: { contentMediaType: 'application/octet-stream' } },
              },
              example: { t: 1 },
            },
          },
        },
      },
    },
  })
  // The headers of this command are those a browser sets by itself, and none of them may be listed
  // as a parameter.
  expect(document.paths!['/b']!.post).not.toHaveProperty('parameters')
})

// In the first row "curl" is only an argument of another command. The last row is JSON that breaks
// off; its message comes from the parser and differs between engines, so only the word JSON is
// expected.
test.each([
  ['curl', 'echo curl', 'No curl command with a URL was found.'],
  ['postman', '{"info":{"name":"Empty"},"item":[]}', 'The collection holds no requests.'],
  ['postman', `{"item":${'['.repeat(5)}`, /JSON/],
] as const)('%s without a request is refused', (kind, text, message) => {
  expect(() => convertSource(kind, text)).toThrow(message)
})

test('an example says what a variable of the collection stands for: readers of the document have none', () => {
  const collection = {
    info: { name: 'Boats', schema: 'https://schema.getpostman.com/json/collection/v2.1.0/' },
    variable: [{ key: 'season', value: '2026' }],
    item: [{ request: { url: 'https://a.example/boats?season={{season}}&user={{user}}' } }],
  }
  const { document, beside } = convertSource('postman', JSON.stringify(collection))
  // "season" has a value in the collection and appears as the number 2026. "user" has none, so its
  // placeholder is all that can be shown.
  expect(findOperation(document, { path: '/boats', method: 'get' })!.operation.parameters).toMatchObject([
    { example: 2026 },
    { example: '{{user}}' },
  ])
  // The request for sending keeps the reference instead, so a later change of the variable still
  // takes effect.
  expect(beside.requests[0]!.source.query).toMatchObject([{ value: '{{season}}' }, { value: '{{user}}' }])
})

test('a field that is sent twice is a list, and two keys of one name stay two', () => {
  // The input holds three commands, one per line. The first sends a form field twice; the other
  // two use the same key name, once as a header and once in the query.
  const { document } = convertSource(
    'curl',
    `curl -F tag=tame -F tag=small a.example/pets
curl -H 'api_key: h7Gf53kLmn0Q' a.example/pets/tags
curl 'a.example/shops?api_key=h7Gf53kLmn0Q'`,
  )
  const operationAt = (path: string, method: string) => findOperation(document, { path, method })!.operation
  const form = operationAt('/pets', 'post').requestBody!.content!['multipart/form-data']
  expect(form).toMatchObject({
    schema: { properties: { tag: { type: 'array', items: { type: 'string' } } } },
    example: { tag: ['tame', 'small'] },
  })
  // Follows the name in the security requirement to its scheme. If both keys shared one scheme,
  // the same place would come out twice and the comparison with "header" and "query" would fail.
  const places = ['/pets/tags', '/shops'].map((path) => {
    const [[name = ''] = []] = operationAt(path, 'get').security!.map((way) => Object.keys(way))
    return document.components!.securitySchemes![name]
  })
  expect(places).toMatchObject([{ in: 'header' }, { in: 'query' }])
})
