// Answers as APIs give them, long and odd ones among them.

export interface SampleAnswer {
  /**
   * The media type. The test over all values chooses by it whether and how a body is read.
   */
  type: string
  body: string
}

/**
 * Calls the function once for each place, counted from 0, so ids made from it start at 0.
 */
const list = <Item>(length: number, item: (place: number) => Item): Item[] =>
  Array.from({ length }, (_, place) => item(place))

/** Looks like chance, and is the same each time. */
function noise(length: number, seed: number): string {
  // There are 64 signs here, one for each remainder of the division by 64 below.
  const letters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_'
  // One is added because a state of 0 would stay 0 in each multiplication.
  let state = seed + 1
  // At most 4096 signs are worked out and longer texts repeat them, which keeps the samples of
  // many megabytes quick to build.
  const block = list(Math.min(length, 4096), () => {
    // The product stays below 2 ** 53, so it is exact and the same on every machine. Seed 0 starts
    // at 1, goes to 48,271, and its remainder of 15 picks "P".
    state = (state * 48_271) % 2_147_483_647
    return letters[state % 64]
  }).join('')
  // The seed takes the last eight places, so texts of different seeds differ at the end, where the
  // search test takes its query from. noise(1000, 42) is 992 signs and "00000042". The length must
  // be at least 8 and the seed no longer than eight digits, or the result is longer than asked.
  return block.repeat(Math.ceil(length / block.length)).slice(0, length - 8) + String(seed).padStart(8, '0')
}

/**
 * The length is that of the middle part alone; the whole token is longer. The last part has the
 * next seed, so the two parts end differently.
 */
const token = (length: number, seed = 7) =>
  `eyJhbGciOiJSUzI1NiJ9.${noise(length, seed)}.${noise(342, seed + 1)}`
/**
 * Mixes the kinds of values in one record. user(4) gets the second city, the zip "00004" and
 * isActive true. The zip is a string, so its zeros stay.
 */
const user = (id: number) => ({
  id,
  name: `User ${id}`,
  email: `user${id}@example.com`,
  address: { city: ['Oslo', 'Łódź', '京都'][id % 3], zip: String(id).padStart(5, '0') },
  tags: ['a', `t${id}`],
  isActive: id % 2 === 0,
  manager: null,
})

/**
 * Values that JSON.stringify can write without loss; anything whose spelling matters belongs to
 * the written bodies below. Several sizes fit the search test, which skips short values in long
 * bodies: the numbers in "lists of lists" run from 10,000 to 12,499, just the five digits it asks
 * for. "names with signs" holds keys that clash with the separators of ids and paths. "a deep one"
 * is wrapped from the inside out, so l149 is on top and l0 holds "bottom".
 */
const json: Record<string, unknown> = {
  'five thousand users': list(5000, user),
  'a page of a list': { data: list(100, user), next: '/users?cursor=abc%3D%3D', total: 5000 },
  'an access token': { access_token: token(8000), token_type: 'Bearer', expires_in: 3600 },
  'a token of 250 kB': { token: token(250_000) },
  'a hundred objects of 250 kB': list(100, (id) => ({
    id,
    rows: list(2500, (row) => noise(92, id * 2500 + row)),
  })),
  'an export of 20 MB': { rows: list(20_000, (id) => ({ id, note: noise(1000, id) })) },
  'fifty thousand numbers': list(50_000, (place) => 10_000_000 + place * 3),
  'a GraphQL answer': {
    data: { viewer: { repositories: { nodes: list(30, user), pageInfo: { endCursor: 'Y3=' } } } },
  },
  'JSON:API': {
    data: [{ type: 'pets', id: '1', relationships: { owner: { data: { type: 'people', id: '9' } } } }],
  },
  HAL: {
    _links: { self: { href: '/orders{?page}', templated: true } },
    _embedded: { 'ea:order': [{ total: 30.5 }] },
  },
  OData: { '@odata.context': '$metadata#People', value: [{ '@odata.etag': 'W/"08D"', Name: 'Ann' }] },
  'a problem': {
    type: 'https://example.com/probs/credit',
    title: 'No credit',
    status: 403,
    detail: 'It costs 50.',
  },
  'an RPC error': { jsonrpc: '2.0', error: { code: -32601, message: 'Method not found' }, id: null },
  'names with signs': {
    'a/b': 1,
    'a~1b': 2,
    'a.b': 3,
    'a[0]': 4,
    '': 5,
    ' ': 6,
    '"': 7,
    '\\': 8,
    '{{x}}': 9,
    '🦊': 10,
    '\ud800': 11,
    'a\nb': 12,
    constructor: 13,
  },
  'a text of many lines': { log: 'first\n\tsecond  two blanks\r\n\r\n  last \u00a0\u200b', trailing: ' x ' },
  'HTML in JSON': { html: '<p class="a">5 &lt; 6 &amp; <script>alert(1)</script></p>' },
  'JSON in JSON': { payload: JSON.stringify({ a: [1, { b: 'c "d"' }], text: noise(3000, 5) }) },
  'many scripts': {
    ar: 'مرحبا',
    he: 'שלום',
    hi: 'नमस्ते',
    th: 'สวัสดี',
    ko: '안녕하세요',
    emoji: '👩‍👩‍👧',
    i: 'İstanbul',
  },
  GeoJSON: { type: 'LineString', coordinates: list(10_000, (place) => [place / 1000, -place / 999]) },
  keys: { keys: list(5, (id) => ({ kid: `k${id}`, kty: 'RSA', e: 'AQAB', n: noise(342, id) })) },
  'a picture in text': { avatar: `data:image/png;base64,${noise(60_000, 3)}` },
  'a deep one': list(150, (place) => place).reduce<unknown>(
    (inner, level) => ({ [`l${level}`]: inner }),
    'bottom',
  ),
  'lists of lists': list(50, (row) => list(50, (column) => 10_000 + row * 50 + column)),
  'one text': 'pong',
  'next to nothing': { items: [], meta: {}, text: '', ok: true },
}

/**
 * Kept as text because a trip through JavaScript values would change them: 1.10 would become 1.1,
 * -0 would become 0, and the keys "200", "30" and "4" would come out in rising order before "x".
 */
const written: Record<string, string> = {
  'members named by numbers': `{"200": "ok", "30": "b", "x": "c", "4": {"9": 1, "1": "one"}}`,
  'long numbers': '{"id": 9007199254740993, "snowflake": 1234567890123456789012}',
  'prices as they are written': '{"price": 1.10, "rate": 1e-7, "whole": 5.0, "minus": -0}',
  'odd white space': '\n\t{ "a" :\r\n [ 1 , "b" ] }\n\n',
  'escaped letters': '{"caf\\u00e9": "na\\u00efve \\ud83e\\udd8a", "slash": "a\\/b"}',
  'with a mark at its beginning': '\uFEFF{"bom": "yes"}',
}

/**
 * The search test decodes only the references &lt;, &#65; and &amp; when it works out what to
 * expect. A sample with any other needs that helper to be extended.
 */
const xml: Record<string, string> = {
  SOAP: `<soap:Envelope xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/"><soap:Body><m:Price>34.50</m:Price></soap:Body></soap:Envelope>`,
  'a feed': `<?xml version="1.0"?><rss version="2.0"><channel>${list(500, (id) => `<item><title>News ${id}</title><guid isPermaLink="false">${noise(40, id)}</guid></item>`).join('')}</channel></rss>`,
  'a map of ten thousand pages': `<urlset>${list(10_000, (id) => `<url><loc>https://example.com/p/${id}?a=1&amp;b=2</loc></url>`).join('')}</urlset>`,
  'a long certificate': `<md:Cert use="signing"><![CDATA[${noise(5000, 11)}]]></md:Cert>`,
  'letters beyond ASCII': '<größe 単位="m">  5 &#65; &lt; 6  </größe>',
}

/**
 * The version 1.10 has to survive as written. In the block text the lines keep their breaks, and
 * "Further in." keeps the two blanks by which it is indented beyond the first line.
 */
const yaml: Record<string, string> = {
  'settings in YAML': `name: shop\nversion: 1.10\nports:\n  - 80\n  - 443\nkey: ${noise(900, 2)}\n`,
  'a description in YAML':
    'openapi: 3.1.0\ninfo:\n  title: Pets\n  description: |\n    First line.\n\n      Further in.\n',
}

/**
 * The search test picks types with json, xml or yaml in them, so it passes over this page and the
 * table below.
 */
const html: Record<string, string> = {
  'a page': `<!doctype html><title>Down</title><p>${noise(2000, 4)}</p>`,
}
const text: Record<string, string> = {
  'a table': `id,name\n${list(2000, (id) => `${id},"User ${id}"`).join('\n')}`,
}

/**
 * The declared return type keeps each pair a tuple; without it map would give arrays in which name
 * and answer are mixed.
 */
const ofType = (type: string, bodies: Record<string, string>): [string, SampleAnswer][] =>
  Object.entries(bodies).map(([name, body]) => [name, { type, body }])

/**
 * Only the first group is serialised here, so "one text" becomes pong in quotes; the others go in
 * exactly as written. The names end up in the titles of the tests.
 */
export const answers: [name: string, answer: SampleAnswer][] = [
  ...Object.entries(json).map(([name, value]): [string, SampleAnswer] => [
    name,
    { type: 'application/json', body: JSON.stringify(value) },
  ]),
  ...ofType('application/json', written),
  ...ofType('application/xml', xml),
  ...ofType('application/yaml', yaml),
  ...ofType('text/html', html),
  ...ofType('text/csv', text),
]
