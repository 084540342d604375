/*
 * Runs three judges against a strict server that looks at the bytes of the files it gets. Each
 * entry of `uploads` becomes an operation whose path ends in its index, and by that index the
 * server finds the pattern that the body has to match. What doesn't match is answered with 415 and
 * noted in `refused`, so the test sees both the requests and the verdicts.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { written } from '../dev-mcp/test/agent-tools'
import { useEngine } from '../protocol/test/engine-for-tests'
import { bodyOf, serve } from '../protocol/test/servers'
import { judged } from './test/judged'

const engine = useEngine()

const file = { type: 'string', format: 'binary' }
/**
 * A form whose properties are all required, so that none may be left out of the body. `encoding`
 * is a member only where it is given.
 */
const form = (properties: object, encoding?: object) => ({
  'multipart/form-data': {
    schema: { type: 'object', properties, required: Object.keys(properties) },
    ...(encoding && { encoding }),
  },
})

/** What each operation is sent, and what has to stand in its bytes. */
const uploads: [content: object, wanted: RegExp][] = [
  [{ 'image/png': { schema: file } }, /^\x89PNG\r\n/],
  [{ 'image/jpeg': {} }, /^\xff\xd8\xff/],
  [{ 'image/*': { schema: file } }, /^\x89PNG\r\n/],
  [{ 'application/pdf': { schema: file, example: '(the file)' } }, /^%PDF-1[\s\S]*%%EOF/],
  [{ 'text/csv': { schema: { type: 'string' } } }, /^id,name\r\n1,/],
  [{ 'application/zip': { schema: file } }, /^PK\x03\x04/],
  [{ 'application/octet-stream': { schema: file } }, /./],
  [form({ avatar: file }), /filename="file\.png"\r\nContent-Type: image\/png\r\n\r\n\x89PNG/],
  [form({ cv: { ...file, description: 'As PDF.' } }), /filename="file\.pdf"[\s\S]*%PDF-1/],
  [form({ scan: file }, { scan: { contentType: 'image/gif' } }), /Type: image\/gif\r\n\r\nGIF89a/],
  [form({ scan: file }, { scan: { contentType: 'image/gif, image/png' } }), /Type: image\/gif\r\n\r\nGIF89a/],
  // As a widely used framework writes the files of a form since version 3.1.
  [
    form({ file: { type: 'string', contentMediaType: 'application/octet-stream' } }),
    /filename="file\.bin"[\s\S]*An example/,
  ],
  [
    form({
      photos: { type: 'array', items: file },
      about: { type: 'object', properties: { a: { const: 1 } } },
    }),
    /name="photos"; filename="file\.png"[\s\S]*\x89PNG[\s\S]*name="about"\r\nContent-Type: application\/json\r\n\r\n\{"a":1\}/,
  ],
]

test('a strict server takes the files that all three judges send it', async () => {
  const paths = Object.fromEntries(
    uploads.map(([content], index) => [
      `/files/${index}`,
      { post: { requestBody: { required: true, content }, responses: { 201: { description: 'Kept' } } } },
    ]),
  )
  const refused: string[] = []
  const url = await serve(async (request, response) => {
    // Latin-1 makes one character of each byte, so `\x89` in a pattern stands for the byte 0x89;
    // read as UTF-8, such bytes would be lost.
    const body = (await bodyOf(request)).toString('latin1')
    const { 'content-type': type = '' } = request.headers
    const [, wanted] = uploads[Number(request.url!.split('/').at(-1))]!
    const isRight = wanted.test(body) && !type.includes('*')
    if (!isRight)
      refused.push(`${request.headers['user-agent']} ${request.url} ${type} ${body.slice(0, 300)}`)
    response.writeHead(isRight ? 201 : 415).end()
  })
  const document = { openapi: '3.1.0', info: { title: 'Files', version: '1' }, paths }
  const { specprobe, agents, scenario } = await judged(
    engine,
    written(document),
    document as OpenApiDocument,
    url,
  )
  // This comes before the verdicts, since a failure here shows who sent what, with the first 300
  // characters of the body.
  expect(refused).toEqual([])
  // An empty record fails too: its set would lack `passed`.
  expect(new Set(Object.values(specprobe))).toEqual(new Set(['passed']))
  expect(agents).toEqual(specprobe)
  expect(scenario).toEqual(specprobe)
})
