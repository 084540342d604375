/*
 * Hand-made data for showing a debugger's answers, script results and event streams without a
 * server. The answers share one frame that gives each the same status, headers and duration unless
 * it brings its own, and `responses` holds them as functions, so a body is built when its entry is
 * called. Binary answers leave the body empty and carry their bytes as a data URL. The streams
 * share a second frame that takes identity and time from an event's place, so equal calls give
 * equal events.
 */
import type { DebugResponse } from '../../request/model/debug-response'
import type { ScriptReport } from '../../request/model/script-report'
import { type ConsoleEntry, consoleEntriesFromScript } from '../../tools/console/console-entry'
import type { StreamEvent } from '../session/model/stream-event'

/**
 * `more` is spread last and so wins over the defaults. The two cookies stay an array because a
 * response may repeat that header.
 */
const responseOf = (type: string, body: string, more: Partial<DebugResponse> = {}): DebugResponse => ({
  status: 200,
  statusText: 'OK',
  headers: { 'content-type': type, 'set-cookie': ['session=1; HttpOnly', 'theme=dark'] },
  body,
  durationMs: 12,
  ...more,
})

/**
 * The value depends on `id` alone: pet 0 is adopted, pet 1 is not. Between them the fields cover a
 * number, a string, a list, a nested object, a null and a boolean.
 */
const petOf = (id: number) => ({
  id,
  name: `Pet ${id}`,
  tags: ['quiet', 'indoor'],
  owner: { id: 9_007_199_254_740, name: 'Ann', email: null },
  adopted: id % 2 === 0,
})

/** About two million characters. */
export const manyPets = (): DebugResponse =>
  responseOf('application/json', JSON.stringify(Array.from({ length: 15_900 }, (_, id) => petOf(id))))

/** The only one of its kind. */
const needle = '{"id":9007199254740993,"price":1.10,"shop":{"address":{"town":"Needlehaven"}}}'

/** One has more letters than any table shows, one its own white space. */
export const longValues = { token: `${'eyJhbGciOi'.repeat(900)}TheEnd`, note: 'two  blanks,\n\ta line' }

/** A picture of 96 by 64 points. */
const sky =
  'iVBORw0KGgoAAAANSUhEUgAAAGAAAABACAMAAADS6oI8AAAACVBMVEVhXbWrcp3nhIms0DEiAAACaklEQVRYw+1TAZLcIAyz9P9Hd7LBtgQkm95dO53pktsEjCzLgov4jM/4jM/4Zwa+jv9G6hrG47Q3eBwPzu/D8i8oLutAcq/Kwuge4yEByAxT1L+6v1MgWORHxC11pozwBcoctXWy93R9oLSDwJgjtZ9o1K6qntgx6qMyMwFVSPtKxfku2dBwtaYuFqCbRKnuBLstkJKaqXD0bYQLxEoOswlCDClhWuQoB6E/fQlgpfXx+7TuK9k2tCNcRFgX0/6l/vEnJSbzvAzqv3/R0m4j74aSyCzkteT0TR9JUvp4bdOiuV+YagDC0iJqGZI72KOxIzk/HdZ4O67l1dtSJIvuX41AdRmdoUgDiCWxqJr1QEqjt0qRiO7u65yl4ERiJvV1KFI5tWnEugxMJqm0HUHF5aTtrM1q8ddq9AHBg+tPewmYeeq3dejSBbHB7hq2eVxn7Bc3RbbjCebh2Ev6wQJ/vIO/VYD7ArxBcZpxs+Sax10HPH8z5Vz/TpJMDqYA2SIoANLLUVfjdWJIYQRcYqyhjSumgWXNTDxEmxXBSiHPbphia6MVTxPpb95LY6LDbYQEaE83sVpGV5LfOJAp9GT3TticFqA4priSPliDppNFpSb50t2g1F+kcNwiOheVe07YiKllBjvzOOSCT8mqntU63+Hl6vI8A7pWWn2mx0zud3j6GQ6LXjukCMqTIztgRlziIWp4/h+c8KJj3gtSSJX7Ft/8o0DRUAo3toYub/Czr5E+Ak2RqtKE1tq+X+JF0DFiiWEFbTMv8NJBFnCihRKb/Tv8tA4+GHgCuhhe4DeZnsAfdfCd8SnwHxT4BWOfFSzMlBrgAAAAAElFTkSuQmCC'

/**
 * One page of 300 by 200 points with a line in Helvetica. The text must stay within Latin-1,
 * because `btoa` throws on any character above U+00FF.
 */
const pdf = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 200]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>endobj
4 0 obj<</Length 40>>stream
BT /F1 24 Tf 40 100 Td (A PDF answer) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>
%%EOF`

/**
 * `long` builds 15,900 pets at each call, which is why the entries are functions and not finished
 * answers.
 */
export const responses: Record<string, () => DebugResponse> = {
  // The text goes in as it is. 9007199254740993 is 2^53 + 1, which a JavaScript number rounds to
  // 9007199254740992, and 1.10 would come back as 1.1, so a parse and stringify would change both.
  json: () => responseOf('application/json', needle),
  long: manyPets,
  // The token has 10 × 900 + 6 = 9006 characters. `JSON.stringify` writes the line break and the
  // tab of the note as escapes, so they are real white space only after parsing.
  token: () => responseOf('application/json', JSON.stringify(longValues)),
  // Has an attribute, an escaped ampersand and an element that closes itself, all on one line.
  xml: () =>
    responseOf(
      'application/xml',
      '<?xml version="1.0"?><pets count="2"><pet id="1">Rex &amp; friends</pet><pet id="2"/></pets>',
    ),
  // The page tells on itself: the paragraph changes its words if the script or the image's error
  // handler runs. Each `/left/` path names the way by which the page would have reached out, from
  // the image to the form.
  html: () =>
    responseOf(
      'text/html',
      `<style>h1 { color: rebeccapurple }</style><h1>A page</h1>
<p id="said">No script has run.</p>
<script>document.getElementById('said').textContent = 'A script has run.'</script>
<img src="/left/by-image" onerror="document.getElementById('said').textContent = 'A script has run.'">
<link rel="stylesheet" href="/left/by-style"><iframe src="/left/by-frame"></iframe>
<meta http-equiv="refresh" content="0; url=/left/by-refresh">
<a href="/left/by-link">Leave</a>
<form action="/left/by-form"><button>Send</button></form>`,
    ),
  image: () => responseOf('image/png', '', { media: `data:image/png;base64,${sky}` }),
  pdf: () => responseOf('application/pdf', '', { media: `data:application/pdf;base64,${btoa(pdf)}` }),
  // Each piece has 15 characters, all below U+0100, so 40 of them make 600 bytes. The header says
  // zip while the data URL says plain bytes.
  binary: () =>
    responseOf('application/zip', '', {
      media: `data:application/octet-stream;base64,${btoa('PK\x03\x04 and more, '.repeat(40))}`,
    }),
  // Replaces the default 200, so this is the answer with an error status.
  text: () => responseOf('text/plain', 'Just a few words.', { status: 404, statusText: 'Not Found' }),
}

/**
 * Has an error outside the assertions as well as a failed one. The skipped assertion also has
 * `passed: true`, so whoever counts the passed ones has to look at `skipped` too.
 */
export const report: ScriptReport = {
  passed: false,
  prerequest: [],
  test: [
    { target: 'After response', error: { message: "Cannot read properties of undefined (reading 'id')" } },
  ],
  assertions: [
    { name: 'answers within 200 ms', passed: true },
    { name: 'has a name', passed: false, error: { message: "expected undefined to equal 'Rex'" } },
    { name: 'has friends', passed: true, skipped: true },
  ],
  console: [],
}

/**
 * Converted once, when the module loads. The entries lie half a second apart, and the first mixes
 * a string with an object.
 */
export const consoleEntries: ConsoleEntry[] = consoleEntriesFromScript([
  { at: 1_767_000_000_000, level: 'log', messages: ['Token', { expires: 3600 }] },
  { at: 1_767_000_000_500, level: 'warn', messages: ['It expires soon'] },
])

/**
 * `place` must be unique within a stream, as the id comes from it. Places are 250 ms apart: place
 * 4 is one second after the start. A conversation gives place 0 to its opening, so its messages
 * begin at 1.
 */
const eventOf = (place: number, event: Partial<StreamEvent>): StreamEvent => ({
  id: `event-${place}`,
  at: 1_767_000_000_000 + place * 250,
  direction: 'in',
  kind: 'message',
  data: null,
  ...event,
})

/** A conversation over a socket with a message for each number. */
export const conversation = (length: number): StreamEvent[] => [
  eventOf(0, { direction: 'meta', kind: 'open' }),
  ...Array.from({ length }, (_, place) =>
    eventOf(place + 1, {
      direction: place % 3 === 0 ? 'out' : 'in',
      kind: place % 7 === 0 ? 'price.changed' : 'message',
      data: JSON.stringify({ number: place + 1, text: place % 5 === 0 ? 'ping' : 'The price has changed' }),
    }),
  ),
]

/**
 * Splits behind each space and keeps the space with the piece before it: "## ", then "Cats", two
 * line breaks and "A ". Joined again, the pieces give the exact text, which a split at the space
 * itself would not.
 */
const words = '## Cats\n\nA cat **sleeps** for $16$ hours a day:\n\n```json\n{ "asleep": true }\n```\n'.split(
  /(?<= )/,
)

/** How a model streams a text. */
export const chat = (): StreamEvent[] => [
  ...words.map((content, place) =>
    eventOf(place, {
      kind: 'chat.completion.chunk',
      data: JSON.stringify({ object: 'chat.completion.chunk', choices: [{ delta: { content } }] }),
    }),
  ),
  eventOf(words.length, { kind: 'done', data: '[DONE]' }),
]
