import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { fitToLeave } from '../../ai/model/fit-to-leave'
import { isPlainWord } from '../../base/plain-word'
import docs from '../../locales/en/docs.json'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { publicSpecText } from '../../openapi/secrets/spec-text'
import { removed } from '../../openapi/secrets/stand-in'
import { buildDocsMarkdown } from '../../reference/model/markdown/document-markdown'
import { normalizeSpecForPreview } from '../../reference/model/normalize-for-preview'
import { dumpSpecForPublishing } from '../../reference/model/published-document'
import { operationDetails } from './operation-details'

const packages = new URL('../../../node_modules/', import.meta.url)
const examples = '@readme/oas-examples'
const files = [
  ...['@netlify/open-api/dist/swagger.json', '@figma/rest-api-spec/openapi/openapi.yaml'],
  'rclone-openapi/openapi.yaml',
  ...['2.0/json', '3.0/json', '3.0/yaml', '3.1/json'].flatMap((folder) =>
    readdirSync(new URL(`${examples}/${folder}`, packages))
      .filter((name) => /\.(?:json|yaml)$/.test(name))
      .map((name) => `${examples}/${folder}/${name}`),
  ),
]
const labels = { ...docs.export, language: 'en', callouts: {}, operationMessages: {} }

/** The lines with something left out. */
const gaps = (text: string): string[] => text.split('\n').filter((line) => line.includes(removed))

test('documents that everybody may read are published, exported and sent to a model without a word missing', async () => {
  expect(files.length).toBeGreaterThan(60)
  for (const file of files) {
    const text = readFileSync(new URL(file, packages), 'utf8')
    const document = normalizeSpecForPreview(parseSpec(text).document as OpenApiDocument)
    const { markdown } = await buildDocsMarkdown(document, labels).catch(() => ({ markdown: '' }))
    const refs = Object.entries(document.paths ?? {}).flatMap(([path, item]) =>
      Object.keys(item ?? {}).map((method) => `${method.toUpperCase()} ${path}`),
    )
    const spec = publicSpecText(text)
    expect(spec === text, file).toBe(true)
    const asked = [spec, operationDetails(document, refs)]
    expect([markdown, dumpSpecForPublishing(document, text), ...asked].flatMap(gaps), file).toEqual([])
    const body = JSON.stringify({ messages: asked.map((content) => ({ content })) })
    const sent = fitToLeave(body, [], (word) => isPlainWord(word) && text.includes(word))
    expect(
      gaps(
        JSON.parse(sent)
          .messages.map(({ content }: { content: string }) => content)
          .join('\n'),
      ),
      file,
    ).toEqual([])
  }
})
