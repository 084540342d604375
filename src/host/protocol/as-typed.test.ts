import { execFile, spawnSync } from 'node:child_process'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { readPasted, withPasted } from '../../request/model/pasted-request'
import { realAddress } from '../../request/model/real-address'
import { parameterKey, parameterKeys } from '../../request/model/saved-debug-request'
import { httpOrder } from '../../request/model/sending/http-order'
import { callContext } from '../../request/model/sending/operation-call'
import { prepareRequest } from '../../request/model/sending/prepare-request'
import { type RequestContext, withGenerated } from '../../request/model/sending/request-context'
import type { RequestState } from '../../request/model/sending/request-state'
import { withUrlParameters } from '../../request/model/sending/url-parameters'
import { englishText } from '../texts'
import { useEngine } from './test/engine-for-tests'
import { comparable, startRecorder } from './test/recorder'
import { echo, serve } from './test/servers'

const engine = useEngine()

/** What somebody types, be it into our editors or into a command line. */
interface Typed {
  method?: string
  /** Before the host. */
  user?: string
  /** After the host. */
  address?: string
  headers?: Record<string, string>
  body?: string
}

async function byCommandLine(url: string, { method = 'GET', headers = {}, body }: Typed) {
  const fields = Object.entries(headers).flatMap(([name, value]) => [
    '-H',
    name + (value ? `: ${value}` : ';'),
  ])
  await promisify(execFile)('curl', [
    ...['--silent', '--show-error', '--globoff', '--path-as-is', '--noproxy', '*', '--max-time', '60'],
    ...(method === 'HEAD' ? ['--head'] : ['--request', method]),
    ...(body === undefined ? [] : ['--data-binary', body]),
    ...fields,
    url,
  ])
}

const byUs = (url: string, { method = 'GET', headers = {}, body = '' }: Typed) =>
  sendEdited(url, {
    requestMethod: method,
    values: Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [
        parameterKey('header', name),
        { value, enabled: true },
      ]),
    ),
    body,
    bodyType: headers['Content-Type'] ?? '',
  })

/** As the page does it, from what its editors hold. */
async function sendEdited(
  url: string,
  edits: Partial<RequestState>,
  variables: Record<string, string> = {},
  place: Pick<Partial<RequestContext>, 'template' | 'baseUrl'> = {},
) {
  const anything = { document: { paths: { '/': { get: {} } } }, place: { path: '/', method: 'get' } }
  const { context, parsed } = callContext({ ...anything, serverUrl: url, variables }, englishText)
  const request = { ...context.request, url, bodyType: '', ...edits }
  const edited = await withGenerated({ ...context, ...place, request, auth: request.auth })
  const order = httpOrder(prepareRequest(edited), edited, parsed)
  const answer = await engine.send(
    { ...order, sessionId: 'one', network: {} },
    AbortSignal.timeout(60_000),
    () => {},
  )
  if (!answer.success) throw new Error(answer.error)
  return answer.result.response.body
}

const posted = (type: string, body: string, method = 'POST'): Typed => ({
  method,
  body,
  headers: { 'Content-Type': type },
})

const addresses =
  `/ /a /a/ //a /a//b /a/./b /a/../b /a/%2e%2e/b /a/.%2E /../ /a%2Fb /a%2fb /a;b=1 /a:b /a@b /a,b /a'b /a(b) /a!b /a*b /a+b
  /a%20b /a=b /a&b /a$b /~a /a|b /a[1] /a% /a%zz /%E4 /a.b /a-b_c /a%00 /%7Euser ? /? ?? ?wsdl /x?wsdl ?a= ?a=1+2
  ?a=1%2B2 ?a=b=c ?a=1&a=2 ?a=1&b=2&a=3 ?b&a ?&a=1&&b=2& ?a[]=1&a[]=2 ?a[b]=c ?q='x' ?a=%zz ?a=% ?a=%E4 ?a=1;b=2
  ?x=a/b?c ?a=b%20c ?url=http://x.y/z?a=b ?a=| ?a=^ ?a=\` ?a=%00 ?=1 ?= ?a#frag #frag /a#b?c ?a=* ?a=~ ?a=(1) ?a=$1
  ?a={b} ?a={%22b%22:{%22c%22:[1]}} ?a=, ?a=: ?a=@ ?a=! ?a=\\ ?a=%2C&b=, ?%61=1 ?a%5B%5D=1 ?a=%0A ?A=%c3%a4 ?a.b=1 ?a=1& ?a? ?a=%7B%7D ?$filter=a%20eq%20'b'
  ?a=1&A=2 ?a=+ ?a=%2f ?a=//b ?a=../b`.split(/\s+/)

const methods = 'GET POST PUT PATCH DELETE HEAD OPTIONS TRACE QUERY PURGE M-SEARCH PROPFIND REPORT'.split(' ')

const headers =
  `X-A:1 x-a:1 X_A:1 X-A: X-A:a,_b;c="d" X-A:a__b X-A:ä€ X-A:é X-A:' X-A:%20 X-A:\\ X-A:{} X-A:a:b X-A:=
  Accept:text/html accept:*/* User-Agent:me/1 Host:other.example Authorization:Bearer_a.b-c authorization:Basic_eDp5
  Cookie:a=1;_b="2" cookie:a Accept-Encoding:identity Connection:close Connection:keep-alive Range:bytes=0-
  Referer:http://x/ Origin:null If-None-Match:"x" Content-Type:text/plain Accept-Language:de,_en;q=0.5 TE:trailers
  X-Forwarded-For:1.2.3.4 X-HTTP-Method-Override:PUT DNT:1 SOAPAction:"urn:x" Date:now X-API-Key:k Prefer:return=minimal`
    .split(/\s+/)
    .map((line): Typed => {
      const [, name, value] = /^([^:]+):(.*)$/.exec(line)!
      return { headers: { [name!]: value!.replaceAll('_', ' ') } }
    })

const jsonBodies = [
  ...[
    '{}',
    ' {"a":1}\n',
    '{"a":1,"a":2}',
    '{"n":12345678901234567890}',
    '{"n":1.0}',
    '"x"',
    'null',
    '[1, 2]',
  ],
  ...['{"ä":"€😀"}', '{\r\n"a": 1\r\n}', '{"a":"\\u00e4"}', '{"a":"{b}"}'],
]
const types = `text/plain application/xml text/csv application/vnd.api+json application/octet-stream
  text/plain;charset=utf-8 application/x-www-form-urlencoded;charset=utf-8 application/x-ndjson`.split(/\s+/)

const everything: Typed[] = [
  ...addresses.map((address) => ({ address })),
  ...['me:secret', 'me', 'me:', ':secret', 'm%40e:p%3As', 'ä:%'].map((user) => ({ user })),
  ...methods.flatMap((method) => [
    { method },
    { method, address: '/x?a&b=1+2' },
    posted('application/json', '{"a": 1}', method),
    posted('text/plain', 'a', method),
  ]),
  ...headers,
  ...jsonBodies.map((body) => posted('application/json', body)),
  ...types.map((type) => posted(type, 'a=1&b=x y\n\n<c/>\r\n')),
  ...[900, 10_000, 60_000].map((size) => posted('text/plain', 'ä'.repeat(size))),
  { headers: { 'X-A': 'x'.repeat(10_000) } },
  { address: `?a=${'x'.repeat(10_000)}` },
]
const requests = everything.filter(({ method, body }) => !(method === 'HEAD' && body))

const isInstalled = spawnSync('curl', ['--version']).status === 0

test.skipIf(!isInstalled)('200 requests leave as the plainest client sends them, byte by byte', async () => {
  expect(requests.length).toBeGreaterThan(200)
  const { host, requests: recorded } = await startRecorder()
  const heard = async (typed: Typed, send: (url: string, typed: Typed) => Promise<unknown>) => {
    const url = `http://${typed.user ? `${typed.user}@` : ''}${host}${typed.address ?? ''}`
    const problem = await send(url, typed).then(
      () => '',
      (error) => String(error),
    )
    return recorded
      .splice(0)
      .map((request) => comparable(request, Object.keys(typed.headers ?? {})))
      .join('\n\n')
      .concat(problem)
  }
  for (const typed of requests) {
    const theirs = await heard(typed, byCommandLine)
    expect.soft(await heard(typed, byUs), JSON.stringify(typed).slice(0, 200)).toBe(theirs)
  }
})

/** As people copy them; HOST stands for the address of the server. */
const commands = String.raw`
curl 'HOST/a?x=1&y=a%20b&z&w=1+2' -X PATCH
curl -d 'a=1&b=x+y' HOST
curl -d '{"a":1}' HOST
curl -d '[1]' HOST
curl -d 'a' HOST
curl -d 'a=1&a=2&=3&c' HOST
curl --data-urlencode 'q=x y&z=ä' HOST
curl --data-raw '@x' HOST
curl --data-binary $'a\nb\r\n' HOST
curl -G -d 'q=1+2' 'HOST/s?p=0'
curl -H 'Content-Type: application/json' -d $'{"a":"it\'s\\n"}' HOST
curl -H 'Content-Type: application/json;charset=UTF-8' --data-raw '{"a": 1}' HOST --compressed
curl --json '{"a":1}' -X PUT HOST
curl -H 'Content-Type: application/x-www-form-urlencoded; charset=UTF-8' --data-raw 'q=a+b&x=1' HOST
curl -X DELETE HOST -d '{"a":1}' -H 'Content-Type: application/json'
curl -u me:pa:ss HOST
curl -H 'Authorization: Token x' HOST
curl --oauth2-bearer tok -e http://r.example/ -r 0-10 HOST
curl -b 'a=1; b="x y"; c' HOST
curl -b 'a=1; b="x y"' HOST
curl --path-as-is HOST/a/../b//
curl -H "X-Q: a\"b" -H 'X-S: a'"'"'b' -I HOST
curl -H 'Accept:' -H 'User-Agent:' -H 'X-Empty;' HOST
curl -H 'Content-Type:' -d 'a=b&c=1' HOST
curl -H 'Content-Type: application/json' -d '{"a": [1,],}' HOST
TOKEN='a b%20c'; curl -d "password=$TOKEN" -H "X-Token: $TOKEN" HOST
A=1 && B=$A$A; curl "HOST/$B"
echo 'cpu,host=a value=1' | curl --data-binary @- HOST
echo -n a b | curl -d @- HOST
printf '%s\n' 'x=1' | curl -d @- HOST
cat <<< '{"a": 1}' | curl --json @- HOST
curl --data-binary @- HOST <<< 'a=1'
echo '{"a": 1}' | curl -d @- HOST
curl -d 'name=M%FCller&city=K%C3%B6ln' HOST
curl -z '-Tue, 02 Jan 2024 03:04:05 GMT' HOST
curl -z 20240102 HOST
curl -H "X-User: $(printf '%s' 'me:p&ss' | base64 -w 0)" HOST
curl -H "X-User: \`printf '%s' 'me:p&ss' | base64 -w 0\`" -H "X-B: c" HOST
time curl HOST
`
  .trim()
  .split('\n')

test.skipIf(!isInstalled)('a command that is pasted into the address sends what it says', async () => {
  const { host, requests: recorded } = await startRecorder()
  for (const written of commands) {
    const names = Array.from(written.matchAll(/-H ["']([\w-]+)/g), ([, name]) => name!)
    const heard = () => recorded.splice(0).map((request) => comparable(request, names))
    const command = written.replace('HOST', `http://${host}`)
    await promisify(execFile)('bash', ['-c', command.replace('curl ', 'curl --silent --noproxy "*" ')])
    const theirs = heard()
    const pasted = withPasted({ parameters: [], values: {}, url: '' }, readPasted(command)[0]!)
    await sendEdited(pasted.url!, pasted)
    expect.soft(heard(), written).toEqual(theirs)
  }
})

const ids = { name: 'ids', in: 'query', schema: { type: 'array', items: { type: 'integer' } } }
const filter = { name: 'filter', in: 'query', schema: { type: 'object' }, style: 'deepObject' }
const where = { name: 'where', in: 'query', content: { 'application/json': { example: { a: [1] } } } }

/** The rows of a table and what is typed into them, beside the line and the fields that arrive. */
test.each<[string, Parameter[], (string | undefined)[], string]>([
  ['a list', [{ ...ids, example: [1, 2] }], [undefined], '?ids=1&ids=2'],
  ['an edited list', [ids], ['[3, 12345678901234567890]'], '?ids=3&ids=12345678901234567890'],
  ['a list with variables', [ids], ['[{{First name}}, "{{ a }}"]'], '?ids=Ann%20B&ids=1'],
  ['a joined list', [{ ...ids, explode: false }], ['[3, 4]'], '?ids=3,4'],
  ['a list as people write one', [ids], ['3,4'], '?ids=3%2C4'],
  ['an edited object', [filter], ['{"a": {"b": "{{a}}"}}'], '?filter%5Ba%5D%5Bb%5D=1'],
  ['JSON', [where], [undefined], '?where=%7B%22a%22%3A%5B1%5D%7D'],
  ['edited JSON', [where], ['{"a": 1}'], '?where=%7B%22a%22%3A%201%7D'],
  [
    'rows of one name',
    [{ name: 'tag', in: 'query' }, ids, { name: 'tag', in: 'query' }],
    ['a', '[5]', 'b'],
    '?tag=a&tag=b&ids=5',
  ],
  ['a list in a header', [{ ...ids, in: 'header' }], ['[1, 2]'], '/ ids: 1,2'],
  ['an object in a header', [{ ...filter, in: 'header', style: 'simple' }], ['{"a": 1}'], '/ filter: a,1'],
  ['a list of cookies', [{ ...ids, in: 'cookie' }], ['[1, "a b"]'], '/ Cookie: ids=1; ids=a b'],
  [
    'an object between bars',
    [{ ...filter, style: 'pipeDelimited' }],
    ['{"a": 1, "b": 2}'],
    '?filter=a%7C1%7Cb%7C2',
  ],
  [
    'an object that is one of several kinds',
    [{ ...filter, schema: { oneOf: [{ type: 'object' }, { type: 'integer' }] } }],
    ['{"a": 1}'],
    '?filter%5Ba%5D=1',
  ],
  [
    'reserved marks',
    [{ name: 'q', in: 'query', allowReserved: true }],
    ['C# & 100% a/b'],
    '?q=C%23%20%26%20100%25%20a/b',
  ],
  ['a value that is made up', [{ name: 'id', in: 'query' }], ['{{$timestamp}}'], '?id=now'],
])('%s arrives as its parameter wants it', async (_, parameters, typed, expected) => {
  const { host, requests: recorded } = await startRecorder()
  const keys = parameterKeys(parameters)
  const values = Object.fromEntries(
    typed.flatMap((value, place) => (value === undefined ? [] : [[keys[place], { value, enabled: true }]])),
  )
  await sendEdited(`http://${host}/`, { parameters, values }, { a: '1', 'First name': 'Ann B' })
  const [line = '', ...fields] = recorded[0]!.split('\r\n')
  const [query, field] = expected.split('/ ')
  expect(line.replace(/id=\d{10}(?= )/, 'id=now')).toBe(`GET /${query} HTTP/1.1`)
  if (field) expect(fields).toContain(field)
})

test.each([
  ['matrix', undefined, '5', ';id=5'],
  ['label', undefined, 'a b', '.a%20b'],
  ['matrix', true, '[3, 4]', ';id=3;id=4'],
  [undefined, undefined, '{{a}}/x', '1%2Fx'],
])('in a path of style %s %s %s is %s', async (style, explode, value, expected) => {
  const { host, requests: recorded } = await startRecorder()
  const schema = { type: value.startsWith('[') ? 'array' : 'string' }
  const parameters: Parameter[] = [
    { name: 'id', in: 'path', schema, ...(style && { style }), ...(explode && { explode }) },
  ]
  const values = { [parameterKey('path', 'id')]: { value, enabled: true } }
  for (const before of ['', '1']) {
    await sendEdited(
      `http://${host}/users{id}`,
      { parameters, values, scripts: { before, after: '' } },
      { a: '1' },
    )
    expect(recorded.pop()!.split('\r\n')[0], before).toBe(`GET /users${expected} HTTP/1.1`)
  }
})

test('a key for a cookie goes out once, and what was typed for other ways to sign in stays here', async () => {
  const { host, requests: recorded } = await startRecorder()
  const key: AuthConfig = { type: 'apikey', key: 'sid', in: 'cookie', value: 'k7' }
  await sendEdited(`http://${host}/`, { auth: key })
  expect(recorded[0]!.split('\r\n').filter((line) => /sid|k7/.test(line))).toEqual(['Cookie: sid=k7'])

  const anything = { document: { paths: { '/': { get: {} } } }, place: { path: '/', method: 'get' } }
  const { context, parsed } = callContext({ ...anything, serverUrl: `http://${host}` }, englishText)
  const token: AuthConfig = { type: 'bearer', token: 'abc' }
  const signedIn = { ...context, auth: { ...token, others: { apikey: key } } }
  expect(httpOrder(prepareRequest(signedIn), signedIn, parsed).auth).toEqual(token)
})

test('fields of a form have the style that the document gives them', async () => {
  const { host, requests: recorded } = await startRecorder()
  const type = 'application/x-www-form-urlencoded'
  const encoding = { tags: { explode: false }, where: { style: 'deepObject' } }
  const document = {
    paths: { '/': { post: { requestBody: { content: { [type]: { schema: {}, encoding } } } } } },
  }
  const body = { tags: ['a', 'b'], where: { x: 1 }, ids: [1, 2] }
  const { context, parsed } = callContext(
    { document, place: { path: '/', method: 'post' }, serverUrl: `http://${host}`, values: { body } },
    englishText,
  )
  const order = httpOrder(prepareRequest(context), context, parsed)
  await engine.send({ ...order, sessionId: 'one', network: {} }, AbortSignal.timeout(60_000), () => {})
  expect(recorded[0]).toMatch(/\r\n\r\ntags=a%2Cb&where%5Bx%5D=1&ids=1&ids=2$/)
})

/** What somebody makes of "/pets/{id}" in the line, and what arrives where that is written in another way. */
const edited =
  `/pets/{id} /pets/{id}.json /pets/{id}/ /pets/{id}/photos /pets/x{id} /pets/{id}x /pets/{id}-{id} /animals/{id} /{id}
  /{id}/pets /pets/a/{id} /pets/{id}?a=1 /pets/{id}?a={id} /pets/{id}?a=b&a=c#d /pets/{{v}}/{id} /pets/{id}/{{v}} /pets/7
  /pets/7.json /pets/7/photos /pets/7/ /pets/a%2Fb /pets/a%20b /pets/7;v=1 /pets/1,2,3 /pets/a=b /pets/~7 /pets/a.b-c_d
  /pets//7 /pets/../7 /pets/./7 /pets/7?x /pets/7? /pets/{{v}} /pets/x{{v}} /animals/7 /a/b/c/d /pets/7/{id}
  /pets/me@x.org=>/pets/me%40x.org /pets/a:b=>/pets/a%3Ab /pets/a+b=>/pets/a%2Bb /pets/$x=>/pets/%24x /pets/ä=>/pets/%C3%A4`
    .split(/\s+/)
    .map((line) => line.split('=>') as [string, string?])

test.each(edited)('the line shows %s, and that goes out', async (typed, written = typed) => {
  const { host, requests: recorded } = await startRecorder()
  const baseUrl = `http://${host}/v1`
  const template = '/pets/{id}'
  const declared: Parameter[] = [{ name: 'id', in: 'path', required: true, schema: { type: 'string' } }]
  const own = { [parameterKey('path', 'id')]: { value: '5', enabled: true } }
  const real = realAddress(baseUrl + typed, template, baseUrl)
  const taken = Object.entries(real?.values ?? {}).map(([name, value]) => [
    parameterKey('path', name),
    { value, enabled: true },
  ])
  const url = real?.url ?? baseUrl + typed
  const parameters = withUrlParameters(declared, url)
  const values = { ...own, ...Object.fromEntries(taken) }
  await sendEdited(url, { parameters, values }, { v: 'w' }, { template, baseUrl })
  const [path = '', query] = written.replaceAll('{{v}}', 'w').replace(/#.*/, '').split('?')
  const line = path.replaceAll('{id}', '5') + (query === undefined ? '' : `?${query}`)
  expect(recorded[0]!.split('\r\n')[0]).toBe(`GET /v1${line} HTTP/1.1`)
})

/** What breaks texts that are put together without care. */
const awkward = [
  ...[
    '"quoted"',
    "it's",
    'back\\slash',
    'C:\\new\\table',
    'salt & pepper',
    'C# dev',
    '$& $1 $$',
    '{a} {"b": 1}',
  ],
  ...[
    'two\nlines',
    'a\r\nb',
    'ä€😀',
    '9007199254740993',
    '0012',
    '100%',
    '%20',
    'a+b',
    'a;b,c=d',
    '?x/y',
    '<b>',
    ' ',
  ],
]

/** Fails where a mark would begin something else. */
function textOfXml(xml: string): string {
  const [, text] = /^<v>((?:[^<&]|&(?:amp|lt|gt|quot|#39);)*)<\/v>$/.exec(xml)!
  const marks: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" }
  return text!.replace(/&([^;]+);/g, (_, name) => marks[name]!)
}

test.each(['', '1'])(
  'twenty variables arrive as they are in every field of a request; a script before: "%s"',
  async (before) => {
    const server = await serve(echo)
    const parameters: Parameter[] = ['path', 'query', 'header'].map((place) => ({ name: 'p', in: place }))
    const values = Object.fromEntries(
      ['path', 'query', 'header'].map((place) => [
        parameterKey(place, 'p'),
        { value: 'x{{v}}', enabled: true },
      ]),
    )
    const row = { id: '1', key: 'f', value: '{{v}}', enabled: true }
    const bodies = {
      'application/json': '{"text": "{{v}}"}',
      'text/plain': '{{v}}',
      'application/xml': '<v>{{v}}</v>',
      'application/x-www-form-urlencoded': JSON.stringify([row]),
      'multipart/form-data': JSON.stringify([row]),
    }
    for (const v of awkward) {
      for (const [bodyType, body] of Object.entries(bodies)) {
        const edited = {
          requestMethod: 'POST',
          parameters,
          values,
          body,
          bodyType,
          scripts: { before, after: '' },
        }
        const heard = JSON.parse(await sendEdited(`${server}/{p}/a?line={{v}}`, edited, { v }))
        const url = new URL(heard.url, server)
        const texts = new Response(heard.body, { headers: { 'Content-Type': heard.headers['content-type'] } })
        const arrived = {
          path: decodeURIComponent(url.pathname.split('/')[1]!),
          query: url.searchParams.get('p'),
          line: url.searchParams.get('line'),
          header: Buffer.from(heard.headers.p, 'latin1').toString(),
          body:
            bodyType === 'application/json'
              ? JSON.parse(heard.body).text
              : bodyType === 'text/plain'
                ? heard.body
                : bodyType === 'application/xml'
                  ? textOfXml(heard.body)
                  : (await texts.formData()).get('f'),
        }
        expect.soft(arrived, `${v} in ${bodyType}`).toEqual({
          path: `x${v}`,
          query: `x${v}`,
          line: v,
          // A line break would start a header of its own.
          header: `x${v}`.replace(/[\r\n]+/g, ' ').trimEnd(),
          body: v,
        })
      }
    }
    await expect(
      sendEdited(`${server}/users/{{v}}`, { scripts: { before, after: '' } }, { v: '' }),
    ).rejects.toThrow('Enter path parameter v.')
  },
)

test('each part of a form has the type that the document gives it', async () => {
  const { host, requests: recorded } = await startRecorder()
  const document: OpenApiDocument = {
    paths: {
      '/': {
        post: {
          requestBody: {
            content: {
              'multipart/form-data': {
                schema: { properties: { meta: { type: 'object' }, tag: {}, note: { type: 'string' } } },
                encoding: { tag: { contentType: 'text/csv, text/plain' } },
              },
            },
          },
        },
      },
    },
  }
  const body = { meta: { a: 1 }, tag: 'a,b', note: 'n' }
  const call = {
    document,
    place: { path: '/', method: 'post' },
    serverUrl: `http://${host}`,
    values: { body },
  }
  const { context, parsed } = callContext(call, englishText)
  const order = httpOrder(prepareRequest(context), context, parsed)
  await engine.send({ ...order, sessionId: 'one', network: {} }, AbortSignal.timeout(60_000), () => {})
  const parts = recorded[0]!.split(/--korrindal-[\w-]+/).slice(1, 4)
  expect(parts.map((part) => part.trim().replace('Content-Disposition: form-data; ', ''))).toEqual([
    'name="meta"\r\nContent-Type: application/json\r\n\r\n{"a":1}',
    'name="tag"\r\nContent-Type: text/csv\r\n\r\na,b',
    'name="note"\r\n\r\nn',
  ])
})
