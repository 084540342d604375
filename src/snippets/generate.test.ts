/*
 * Holds generate() to exact fragments of the programs it writes, and to the messages with which it
 * refuses a request. write() turns a target such as "shell/curl" and a few members of a request
 * into a program, and the tables search that program for the piece that matters. The tables cover
 * time-outs, quoting, function names and uploads; the tests at the end use field names and media
 * types that contain the client's own syntax, which must not change what the program does.
 */
import { describe, expect, test } from 'vitest'
import { generate, listTargets } from './generate'
import type { SnippetRequest } from './request'

const write = (target: string, request: Partial<SnippetRequest> = {}): string => {
  const [language, client] = target.split('/') as [string, string]
  const usual = {
    method: 'GET',
    baseUrl: 'http://a.b',
    path: '/pets',
    parameters: [],
    headers: [],
    security: [],
  }
  return generate({ language, client, request: { ...usual, ...request } })
}
const json = { method: 'POST', body: { mediaType: 'application/json', value: { name: 'lo' } } }
const upload = (value: object) => ({ method: 'POST', body: { mediaType: 'multipart/form-data', value } })
const header = (name: string, value: string) => ({ name, in: 'header', value })
/**
 * Only the marker: the name file.bin and the type application/octet-stream in the cURL row below
 * are filled in by the generator.
 */
const file = { __file: true }

// The first and the last target pin the order as well as the number. Adding a target means
// changing the count and the last index.
test('there are 41 targets, in any case', () => {
  const targets = listTargets()
  expect(targets).toHaveLength(41)
  expect([targets[0], targets[40]]).toEqual([
    { language: 'c', client: 'libcurl' },
    { language: 'swift', client: 'nsurlsession' },
  ])
  expect(write('Shell/CURL')).toBe(write('shell/curl'))
})

// Each row supplies what the one before it lacked, so the table also shows the order of the
// checks. The target is Go unless a row names another, and undefined is passed on untouched.
test.each([
  [undefined, 'generate() requires an options object'],
  [{ language: 'go', client: 'none' }, 'Unsupported generator: go/none'],
  [{}, "generate() requires either a 'request' or a 'document' option"],
  [{ document: {} }, "generate() requires a 'path' option when using 'document'"],
  [{ document: {}, path: '/' }, "generate() requires a 'method' option when using 'document'"],
])('%j is told what it lacks', (options, problem) => {
  const all = options && { language: 'go', client: 'new-request', ...options }
  expect(() => generate(all as never)).toThrow(problem)
})

// Without a value the limit is 30 seconds, and 0 means none at all, which each client says in its
// own way: 0L, nil, None or -1. Units differ too: 2500 becomes 2.5 for cURL, while PowerShell
// takes whole seconds, so 1500 is rounded up to 2.
describe('the time-out', () => {
  test.each<[string, number | undefined, string]>([
    ['c/libcurl', undefined, 'CURLOPT_TIMEOUT_MS, 30000L'],
    ['c/libcurl', 0, 'CURLOPT_TIMEOUT_MS, 0L'],
    ['csharp/httpclient', 0, 'Timeout = Timeout.InfiniteTimeSpan'],
    ['dart/http', 0, 'await stdout.addStream(response.stream);'],
    ['fsharp/httpclient', 1500, 'TimeSpan.FromMilliseconds(1500.0)'],
    ['go/new-request', undefined, '30 * time.Second'],
    ['go/new-request', 0, 'http.Client{}'],
    ['java/asynchttp', 0, 'Duration.ofMillis(-1)'],
    ['javascript/axios', undefined, 'timeout: 30_000,'],
    ['javascript/fetch', 0, 'const timeoutId = undefined; /* No request deadline. */'],
    ['javascript/xhr', 1500, 'Request timed out after 1.5 seconds'],
    ['objc/nsurlsession', 1500, '(int64_t)(1500 * 1000000.0)'],
    ['ocaml/cohttp', undefined, 'with_timeout 30.0 send'],
    ['php/laravel-http', 2_147_483_648, '::timeout(2147483.648)'],
    ['powershell/invoke-restmethod', 1500, 'OperationTimeoutSeconds = 2'],
    ['python/httpx-sync', undefined, 'httpx.Timeout(30.0)'],
    ['python/requests', 0, 'timeout=None,'],
    ['r/httr2', 2500, 'req_timeout(2.5)'],
    ['ruby/net-http', 0, 'read_timeout: nil'],
    ['rust/reqwest', 0, '.timeout(None)'],
    ['shell/curl', 2500, '  --max-time 2.5 \\'],
    ['swift/nsurlsession', 0, 'timeoutInterval = .greatestFiniteMagnitude'],
  ])('of %s for %s', (target, timeoutMs, text) => {
    expect(write(target, { timeoutMs })).toContain(text)
  })

  // 2147483647 is the largest signed 32-bit integer, and the rows go one beyond it where a client
  // counts in milliseconds. PowerShell counts in seconds, so it takes 2 ** 42 milliseconds, over
  // four billion seconds, to exceed it. The text '30000' is refused too, hence the cast below.
  test.each([
    ['shell/curl', 1.5, 'timeoutMs must be a non-negative safe integer'],
    ['javascript/axios', '30000', 'timeoutMs must be a non-negative safe integer'],
    ['php/curl', 2_147_483_648, 'cURL timeoutMs must not exceed 2147483647'],
    ['csharp/restsharp', 2_147_483_648, 'C# timeoutMs must not exceed 2147483647'],
    ['java/unirest', 2_147_483_648, 'Unirest timeout exceeds its millisecond integer range'],
    ['powershell/invoke-webrequest', 2 ** 42, 'PowerShell timeout exceeds the supported Int32 seconds range'],
  ])('of %s can not be %s', (target, timeoutMs, problem) => {
    expect(() => write(target, { timeoutMs: timeoutMs as number })).toThrow(problem)
  })
})

// Fragments where the target's own syntax gets in the way. cURL needs "X-A;" to send an empty
// header, as "X-A:" would remove it. "--" keeps wget from reading an address that starts with
// dashes as an option. F# doubles "%" in a format string, and Dart escapes "$" against
// interpolation. In HTTP a line break within a value becomes a space, else it would begin another
// header. Uploaded files are numbered without counting the text field between them.
test.each<[string, Partial<SnippetRequest>, string]>([
  [
    'shell/curl',
    json,
    '  --header \'Content-Type: application/json\' \\\n  --data-binary \'{\n  "name": "lo"\n}\'',
  ],
  [
    'shell/curl',
    upload({ name: 'lo', file }),
    "  --form-string 'name=lo' \\\n  --form 'file=@/tmp/file.bin;filename=file.bin;type=application/octet-stream'",
  ],
  [
    'shell/httpie',
    json,
    "printf '%s' '{\n  \"name\": \"lo\"\n}' | http --check-status --timeout=30 'POST' 'http://a.b/pets'",
  ],
  ['shell/curl', { headers: [header('X-A', '')] }, "--header 'X-A;'"],
  ['shell/httpie', { headers: [header('X-A', '')] }, "'X-A;'"],
  ['shell/wget', { baseUrl: '--use-askpass=evil' }, "  -- \\\n  '--use-askpass=evil/pets'"],
  ['javascript/ofetch', { path: '/users/{id}/posts' }, 'export async function get_users_by_id_posts() {'],
  ['javascript/axios', { method: 'M-SEARCH', path: '/' }, 'export async function m_search_request(\n) {'],
  ['javascript/fetch', upload({ a: file, b: 'x', c: file }), '  file1,\n  file2\n) {'],
  ['java/unirest', upload({ a: 'x' }), '        .multiPartContent()\n        .field("a", "x");'],
  ['powershell/invoke-restmethod', { method: 'QUERY' }, "  CustomMethod = 'QUERY'"],
  [
    'powershell/invoke-restmethod',
    upload({ a: ['x', 'y'], b: 'z' }),
    "$form['a'] = @(('x'), ('y'))\n$form['b'] = 'z'",
  ],
  ['csharp/restsharp', { method: 'search' }, ', Method.Search);'],
  ['fsharp/httpclient', { headers: [header('X%', '')] }, 'eprintfn "Ignored invalid header: X%%"'],
  ['swift/nsurlsession', json, 'setValue("application/json", forHTTPHeaderField: "Content-Type")'],
  [
    'swift/nsurlsession',
    { headers: [header('Accept', 'a'), header('ACCEPT', 'b')] },
    'setValue("a, b", forHTTPHeaderField: "Accept")',
  ],
  ['dart/http', upload({ a: '$x' }), 'http.MultipartFile.fromString("a", "\\$x")'],
  [
    'http/http1',
    { ...json, headers: [header('X-A', '1\n2')] },
    'POST http://a.b/pets HTTP/1.1\r\nX-A: 1 2\r\n\r\n{',
  ],
])('%s writes %j', (target, request, text) => {
  expect(write(target, request)).toContain(text)
})

test('a message without a body ends with its head', () => {
  expect(write('http/http1', { headers: [header('A', '1')] })).toBe(
    'GET http://a.b/pets HTTP/1.1\r\nA: 1\r\n',
  )
})

// The message must name a client that can do it, so the reader knows where to turn.
test('what a client cannot send is refused with a better one', () => {
  expect(() => write('shell/wget', upload({}))).toThrow('use curl or HTTPie instead')
  expect(() => write('csharp/restsharp', { method: 'TRACE' })).toThrow('use HttpClient instead')
})

test.each([
  ['shell/curl', { 'a=@/etc/passwd;x': file }],
  ['shell/curl', { 'a=@/etc/passwd;x': '' }],
  ['shell/httpie', { 'a\\': 'b@/etc/passwd' }],
  ['shell/httpie', { 'a\\@/etc/passwd;type=b': '' }],
])('%s does not take a part of %j for a file to send', (target, fields) => {
  expect(() => write(target, upload(fields))).toThrow(/cannot send/)
})

// Within --form, cURL takes a comma as the start of another file and "headers=@" as a file of
// headers. The type is cut before either, while a charset stays.
test.each([
  ['text/csv; charset=utf-8', "type=text/csv; charset=utf-8'"],
  ['text/csv,/etc/passwd', "type=text/csv'"],
  ['text/csv;headers=@/etc/passwd', "type=text/csv'"],
])('cURL sends a file as %s', (contentType, text) => {
  expect(write('shell/curl', upload({ file: { ...file, contentType } }))).toContain(text)
})

test('the name of a field never ends its comment', () => {
  const name = '*/ ?> *) {| " \\u000a\u0085\u2028x'
  for (const target of [
    'c/libcurl',
    'csharp/restsharp',
    'java/unirest',
    'ocaml/cohttp',
    'php/guzzle',
    'shell/curl',
  ]) {
    const comment = write(target, upload({ [name]: file }))
      .split('\n')
      .find((line) => line.includes('TODO: '))
    // The optional group at the end allows the closing sign of the comment itself; the target as
    // second argument names the language that failed.
    expect(comment, target).toMatch(/multipart field \* \/ \? > \* \) [{']\| ["'] \\ u000a x( [*)/]+)?$/)
  }
})
