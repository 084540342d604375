/*
 * Tests the Markdown export from the outside: small documents are completed by `api`, run through
 * `buildDocsMarkdown` with the English labels, and compared with the text that a reader gets. Most
 * checks look for a fragment with its neighbouring blank lines, so they hold the order of blocks
 * as well as their words. One table calls `shiftMarkdownHeadings` directly, for the cases that are
 * hard to reach through a whole document.
 */
import { expect, test } from 'vitest'
import docs from '../../../locales/en/docs.json'
import type { OpenApiDocument } from '../../../openapi/document'
import { buildDocsMarkdown, type DocsExportLabels } from './document-markdown'
import { shiftMarkdownHeadings } from './foreign-markdown'

/**
 * No operation messages are given, so words such as "Authentication" are expected as they come out
 * without a translation.
 */
const labels: DocsExportLabels = { ...docs.export, language: 'en', callouts: {}, operationMessages: {} }
const responses = { 200: { description: 'OK' } }
/**
 * The blank title counts as none and gives the default one. `rest` is spread last, so a test can
 * replace any of these fields, `info` as a whole.
 */
const api = (rest: OpenApiDocument): OpenApiDocument => ({
  openapi: '3.2.0',
  info: { title: ' ', version: '1' },
  paths: {},
  ...rest,
})

// Written order would give First, Third, Second; `x-order` with 0, 1 and 2 has to win, even across
// two paths.
test('operations come in the order of the viewer, and what stands for values is explained', async () => {
  const place = (summary: string, order: number) => ({ tags: ['a'], summary, responses, 'x-order': order })
  const paths = {
    '/1': { get: place('First', 0), post: place('Third', 2) },
    '/2': { get: place('Second', 1) },
  }
  const { markdown } = await buildDocsMarkdown(api({ paths }), labels)
  expect(markdown.match(/^### .*/gm)).toEqual(['### First', '### Second', '### Third'])
  expect(markdown).not.toContain(labels.placeholders)

  // A bearer token puts a placeholder into the samples. The same paths without it must not bring
  // the explanation, and with it the explanation stands directly before the table of contents.
  const components = { securitySchemes: { token: { type: 'http', scheme: 'bearer' } } }
  const signedIn = await buildDocsMarkdown(api({ paths, components, security: [{ token: [] }] }), labels)
  expect(signedIn.markdown).toContain(`${labels.placeholders}\n\n## Table of contents`)
})

// The opening is compared character by character. The server with a blank address leaves no line,
// the relative one is completed but keeps `{v}`, and the operation with two tags is listed and
// counted in both groups. A path with a backtick needs a code span with two, and a summary that
// only repeats the path is not told again.
test('a document reads from its title to its last operation', async () => {
  const variables = { v: { default: 'v2', enum: ['v1', 'v2'], description: 'What you\nwant' } }
  const { markdown, title } = await buildDocsMarkdown(
    api({
      info: { title: 'Pets & *more* #1', version: '2.1', description: '\nAll of them.\n' },
      servers: [
        { url: 'https://a.test', description: 'The\n[real] one' },
        { url: ' ' },
        { url: '/{v}', variables },
      ],
      tags: [{ name: 'pets', description: 'They **live**.' }],
      paths: {
        '/pets': { get: { tags: ['pets', 'old'], summary: 'List <pets>', responses } },
        '/a`b': { get: { tags: ['pets'], summary: '/a`b', responses } },
        '/c': { get: { tags: ['old'], responses } },
      },
    }),
    labels,
  )
  // The returned title is plain text, while the heading in the Markdown has its `*` and `#`
  // escaped.
  expect(title).toBe('Pets & *more* #1')
  // Only the heading of the second group matches here, since the table of contents writes that
  // name in bold.
  const [opening, details] = markdown.split('\n\n## old\n\n')
  expect(opening!.slice(0, opening!.indexOf('\n\n#### Request'))).toBe(`# Pets & \\*more\\* \\#1

**Version:** 2.1

All of them.

## Base URL

- \` https://a.test \` — The \\[real\\] one
- \` http://localhost:8080/{v} \`
  - \`v\` string · one of \`v1\` | \`v2\` · default \`v2\` — What you want

## Table of contents
- **pets** (2)
  - \`GET\` \`\` /a\`b \`\`
  - \`GET\` \` /pets \` — List \\<pets\\>
- **old** (2)
  - \`GET\` \` /c \`
  - \`GET\` \` /pets \` — List \\<pets\\>

## pets

They **live**.

### /a\`b

GET /a\`b`)
  // Without the `m` flag, `^` and `$` mean the whole rest: the group starts with `/c`, which has
  // no summary and goes by its path, and the text ends in exactly one line break.
  expect(details).toMatch(/^### \/c\n\nGET \/c\n[\s\S]+\n### List <pets>\n[\s\S]+\S\n$/)
})

// A tag that no operation uses still becomes a chapter. The texts of an operation have a fixed
// order: its own description, that of its path, then the link to further reading.
test('guides, further reading and what is said of a path are told, too', async () => {
  const externalDocs = (place: string) => ({
    url: `https://docs.test/${place}`,
    description: `More of ${place}`,
  })
  const document = api({
    info: { title: 'Shop', version: '1', description: 'See <a href="https://docs.test/a_b">the guide</a>.' },
    externalDocs: externalDocs('shop'),
    tags: [
      { name: 'Signing in', description: 'Ask for a key.\n\n# Limits\n\n60 a minute.' },
      { name: 'orders', externalDocs: externalDocs('orders') },
    ],
    paths: {
      '/orders': {
        description: 'Those of this year.',
        get: { tags: ['orders'], description: 'All orders.', externalDocs: externalDocs('lists'), responses },
      },
    },
  } as OpenApiDocument)
  const { markdown } = await buildDocsMarkdown(document, labels)
  expect(markdown).toContain(
    'See [the guide](<https://docs.test/a_b>).\n\n[More of shop](https://docs.test/shop)',
  )
  // The guide has no number behind it, because a count is written only for groups with operations.
  expect(markdown).toContain('- **Signing in**\n- **orders** (1)')
  // The chapter's title has level 2, so the `#` inside its description goes down to level 3 and
  // stays part of the chapter.
  expect(markdown).toContain('## Signing in\n\nAsk for a key.\n\n### Limits\n\n60 a minute.')
  expect(markdown).toContain('## orders\n\n[More of orders](https://docs.test/orders)')
  expect(markdown).toContain(
    'All orders.\n\nThose of this year.\n\n[More of lists](https://docs.test/lists)\n\n#### Request',
  )
})

// `Pet` names only the property that tells its kinds apart. `Cat` is found by its `allOf`
// reference back to `Pet`, and as there is no mapping, the schema's name is the expected value of
// `kind`.
test('values have their meanings, and a base its kinds', async () => {
  const period = [
    { const: 60, title: 'ONE_HOUR', description: 'The last hour.' },
    { const: 1440, title: 'ONE_DAY' },
  ]
  const schemas = {
    Pet: {
      type: 'object',
      discriminator: { propertyName: 'kind' },
      properties: { kind: { type: 'string' } },
    },
    Cat: { allOf: [{ $ref: '#/components/schemas/Pet' }, { properties: { lives: { type: 'integer' } } }] },
  }
  const content = { 'application/json': { schema: { $ref: '#/components/schemas/Pet' } } }
  const parameters = [{ name: 'period', in: 'query', schema: { type: 'integer', oneOf: period } }]
  const paths = { '/pets': { post: { parameters, requestBody: { content }, responses } } }
  const { markdown } = await buildDocsMarkdown(api({ paths, components: { schemas } }), labels)
  expect(markdown).toContain(
    '- `period` integer · query\n  - `60` ONE_HOUR — The last hour.\n  - `1440` ONE_DAY\n',
  )
  expect(markdown).toContain('  - `kind` string\n  - `kind` = `Cat`: Cat')
})

test('a document without anything to tell says so', async () => {
  const { title, markdown } = await buildDocsMarkdown(api({}), labels)
  expect(title).toBe('API Documentation')
  expect(markdown).toBe(
    '# API Documentation\n\n**Version:** 1\n\n## Table of contents\nThis document does not define any operations.\n',
  )
  // Loading reports failures as a value, but the export has to reject with them.
  await expect(buildDocsMarkdown({ a: 1 }, labels)).rejects.toThrow('not a valid OpenAPI document')
})

// Only a `<` that would start a tag is escaped; addresses in angle brackets, quotes, comparisons
// and code stay as written. In the last row backticks can't end a block opened with tildes, so the
// closing `~~~` is added.
test.each([
  ['a tag', '<script>x</script> <petId>', '&lt;script>x&lt;/script> &lt;petId>'],
  ['an address', '<https://a.test> <me@a.test>', '<https://a.test> <me@a.test>'],
  ['quotes and signs', '> "a" & b < c', '> "a" & b < c'],
  ['a code span', '`<b>` ``a`<b>`` <b>', '`<b>` ``a`<b>`` &lt;b>'],
  ['a code block', '```html\n<b>\n```\n<b>\n\n    <b>', '```html\n<b>\n```\n&lt;b>\n\n    <b>'],
  ['code without an end', '~~~\n<b>\n```', '~~~\n<b>\n```\n~~~'],
])('the description of a document keeps %s readable', async (_, description, expected) => {
  const { markdown } = await buildDocsMarkdown(
    api({ info: { title: 'A', version: '1', description } }),
    labels,
  )
  expect(markdown).toContain(`**Version:** 1\n\n${expected}\n\n## Table`)
})

// What a description opens must end with it, or it would swallow the request that follows. An open
// comment and an open `<pre>` get their ends, whereas code in a list item needs none, since the
// item's end closes it. Headings go down three levels, below the operation's own `###`: `# Notes`
// becomes `####`, and the underlined one of level 2 becomes `#####`.
test.each([
  ['headings', '# Notes\n\nOf use\n---\n\nText', '#### Notes\n\n##### Of use\n\nText'],
  ['code in a list', '- ```js\n  # a\n  ```', '- ```js\n  # a\n  ```'],
  ['open code in a list', '1. a\n   ```\n   b', '1. a\n   ```\n   b'],
  ['an open comment', 'a\n\n<!-- b', 'a\n\n<!-- b\n-->'],
  ['open code', 'a\n\n<pre> b', 'a\n\n<pre> b\n</pre>'],
])('%s in a description change nothing around it', async (_, description, expected) => {
  const { markdown } = await buildDocsMarkdown(api({ paths: { '/a': { get: { description } } } }), labels)
  expect(markdown).toContain(`GET /a\n\n${expected}\n\n#### Request\n`)
})

// The operation that fails keeps its title, call and description, followed by the reason. The open
// code block has to be closed there as well, or the reason and all of the next operation would be
// shown as code.
test('one broken reference leaves the other operations whole', async () => {
  const requestBody = { content: { 'application/json': { schema: { $ref: '#/components/schemas/None' } } } }
  const description = '```\nopen'
  const { markdown } = await buildDocsMarkdown(
    api({
      paths: { '/a': { post: { summary: 'A', description, requestBody } }, '/b': { get: { summary: 'B' } } },
    }),
    labels,
  )
  expect(markdown).toContain('### A\n\nPOST /a\n\n```\nopen\n```\n\nUnable to export this operation. ')
  expect(markdown).toContain('### B\n\nGET /b\n\n#### Request\n\n```bash\ncurl')
})

// With 80 operations of 40 parameters each, `p39` is the last of every list, so 80 matches mean
// that none was cut short.
test('the last operation has its parameters, too', async () => {
  const schema = { type: 'string' }
  const parameters = Array.from({ length: 40 }, (_, at) => ({ name: `p${at}`, in: 'query', schema }))
  const paths = Object.fromEntries(
    Array.from({ length: 80 }, (_, at) => [`/${at}`, { get: { parameters, responses } }]),
  )
  const { markdown } = await buildDocsMarkdown(api({ paths }), labels)
  expect(markdown.match(/^- `p39` string/gm)).toHaveLength(80)
})

// `JSON.parse` rounds the first two values, which lie beyond 2^53, so their digits can only come
// from `text`. The two long strings differ in the last digit alone and would be equal as numbers;
// they must keep both their digits and their quotes.
test('numbers that JavaScript can not hold keep their digits', async () => {
  const digits = [
    '9223372036854775807',
    '-9223372036854775808',
    '1234',
    '"12345678901234567891"',
    '"12345678901234567892"',
  ]
  // An array in a template is joined with commas, which makes `digits` the items of a JSON list.
  const text = `{"openapi": "3.1.0", "info": {"title": "A", "version": "1"}, "paths": {"/a": {"get": {"responses":
    {"200": {"description": "OK", "content": {"application/json": {"example": [${digits}]}}}}}}}}`
  const { markdown } = await buildDocsMarkdown(JSON.parse(text), labels, { text })
  for (const number of digits) expect(markdown).toContain(`\n  ${number}`)
})

// Levels stop at six, so `#####` moved by two becomes `######`. Seven signs, a sign without text
// and a sign behind a space stay as they are. A code block ends only at a fence of its own
// character that is at least as long as the opening one: three backticks don't end a block opened
// with four.
test.each([
  ['# a\n##\tb', '### a\n####\tb'],
  ['##### a\n###### b', '###### a\n###### b'],
  ['####### a\n#\n #b\n # c', '####### a\n#\n #b\n # c'],
  ['```sh\n# a\n~~~\n# b\n```\n# c', '```sh\n# a\n~~~\n# b\n```\n### c'],
  ['````\n```\n# a\n````\n# b', '````\n```\n# a\n````\n### b'],
  ['~~~\n```\n# a\n  ~~~~\n# b', '~~~\n```\n# a\n  ~~~~\n### b'],
])('the headings of %j go down', (text, expected) => {
  expect(shiftMarkdownHeadings(text, 2)).toBe(expected)
  // Anything but a positive whole number of levels leaves the text unchanged.
  for (const levels of [0, -1, 1.5]) expect(shiftMarkdownHeadings(text, levels)).toBe(text)
})

// Here the API is the sender, so the body is read like an answer: the read-only `id` is in the
// sample and the write-only `callbackUrl` is not. The path of a webhook is only a name, so the
// sample calls it at a receiver's address.
test('whoever builds a receiver reads what the API sends, and when', async () => {
  const properties = {
    ...{ id: { type: 'integer', readOnly: true, example: 4711 } },
    callbackUrl: { type: 'string', writeOnly: true },
  }
  const order = { type: 'object', required: ['id'], properties }
  const incoming = (summary: string) => ({
    post: {
      summary,
      parameters: [{ name: 'X-Signature', in: 'header', required: true, schema: { type: 'string' } }],
      requestBody: { required: true, content: { 'application/json': { schema: order } } },
      responses: { 200: { description: 'Taken' } },
    },
  })
  const document = api({
    security: [{ token: [] }],
    components: { securitySchemes: { token: { type: 'http', scheme: 'bearer' } } },
    paths: {
      '/orders': {
        post: {
          callbacks: { paid: { '{$request.body#/callbackUrl}': incoming('An order is paid') } },
          responses: {
            201: {
              description: 'Made',
              links: { look: { operationId: 'getOrder', parameters: { id: '$response.body#/id' } } },
            },
          },
        },
      },
    },
    webhooks: { 'order.sent': incoming('An order is sent') },
  })
  const { markdown } = await buildDocsMarkdown(document, labels)
  const webhook = markdown.slice(markdown.indexOf('## Webhooks'))
  expect(webhook).toContain('POST order.sent')
  expect(webhook).toContain("--url 'https://receiver.example.com/order.sent'")
  expect(webhook).toContain('- `X-Signature` string · header · **required**')
  expect(webhook).toContain('`id` integer · **required**')
  expect(webhook).toContain(`--data-binary '{\n  "id": 4711\n}'`)
  // The document's `security` holds for calls to the API, not for those that it makes itself.
  expect(webhook).not.toContain('Authentication')
  // A callback belongs to the operation that causes it, so it is looked for before the webhooks,
  // with its address still an expression.
  const [call] = markdown.split('## Webhooks')
  expect(call).toContain('An order is paid')
  expect(call).toContain('POST {$request.body#/callbackUrl}')
  expect(call).toContain('- `201` `look` → `getOrder` · `id = $response.body#/id`')
})

// The summary of the document comes before its description, and the second example is told with
// its own title, text and value.
test('what an author says beside the operations is told: in a line, in chapters, by further examples', async () => {
  const example = (locker: number) => ({
    ...{ summary: `To locker ${locker}`, description: `Opens at ${locker}.`, value: { locker } },
  })
  const content = { 'application/json': { examples: { one: example(1), two: example(2) } } }
  const { markdown, idOf } = await buildDocsMarkdown(
    api({
      info: { title: 'Parcels', version: '1', summary: 'Send parcels.', description: 'All about it.' },
      tags: [{ name: 'limits', 'x-displayName': 'Limits and retries', description: 'Sixty a minute.' }],
      paths: { '/parcels': { post: { operationId: 'send', requestBody: { content }, responses } } },
      webhooks: { lost: { post: { summary: 'Parcel lost', responses } } },
    }),
    labels,
  )
  expect(markdown).toContain('Send parcels.\n\nAll about it.')
  expect(markdown).toContain('To locker 2\n\nOpens at 2.\n\n```json\n{\n  "locker": 2\n}\n```')
  expect(markdown).toContain(
    '## Webhooks\n\nThe API sends these requests to an address of yours.\n\n### Parcel lost',
  )
  // A link names the tag, `limits`, and not the title displayed for it. One that leads nowhere
  // gives undefined, not an error.
  expect([idOf('#tag/limits'), idOf('#operation/send'), idOf('#tag/gone')]).toEqual([
    'group-limits',
    'operation-send',
    undefined,
  ])
})
