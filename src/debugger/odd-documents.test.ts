// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isRecord, type JsonObject } from '../base/record'
import { extractEntities } from '../datamodel/core/entities/extract-entities'
import { mockRoutes } from '../host/mock/mock-routes'
import type { OpenApiDocument } from '../openapi/document'
import { parseSpec } from '../openapi/parse-spec'
import { buildOperationMarkdown } from '../reference/model/markdown/operation-markdown'
import { parseOperations } from '../reference/model/operations'
import { explorerTree } from './explorer/explorer-tree'
import { openDebugSession } from './session/open-debug-session'
import { closeDebugSession } from './session/session-registry'
import { sessionKeyOf } from './session/session-target'

// Half a value, or one in the wrong place, is what anybody leaves who has only begun to type.

const oddValues = [null, [null], { toString: 1 }]

interface Changed {
  document: OpenApiDocument
  /** The value that was changed stands in an operation of this path, or may concern any. */
  path: string | undefined
}

const readers: [name: string, read: (changed: Changed) => void][] = [
  ['the tree of requests', ({ document }) => explorerTree(document, [], (key) => key)],
  ['the tables', ({ document }) => extractEntities(document)],
  [
    'an open request',
    ({ document, path = '/pets' }) => {
      for (const method of ['get', 'post']) {
        const target = { documentId: 'odd', path, method }
        const session = openDebugSession(target, document)
        const { url, summary, body } = session?.store.getState() ?? { url: '', summary: '', body: '' }
        expect([url, summary, body].map((text) => typeof text)).toEqual(['string', 'string', 'string'])
        session?.buildOperation()
        closeDebugSession(sessionKeyOf(target))
      }
    },
  ],
  [
    'the documentation',
    ({ document, path = '/pets' }) => {
      for (const operation of parseOperations(document)) {
        if (operation.path === path) buildOperationMarkdown(document, operation)
      }
    },
  ],
  [
    'a mock server',
    ({ document, path = '/pets' }) => {
      for (const route of mockRoutes(document)) if (route.path === path) route.answer()
    },
  ],
]

/** The document with each of its values replaced in turn. */
function* changedOnce(document: OpenApiDocument, part: JsonObject, keys: string[] = []): Generator<string[]> {
  for (const [key, before] of Object.entries(part)) {
    const place = [...keys, key]
    for (const odd of oddValues) {
      part[key] = odd
      yield [...place, JSON.stringify(odd)]
    }
    part[key] = before
    if (isRecord(before) || Array.isArray(before)) yield* changedOnce(document, before as JsonObject, place)
  }
}

test.each(readers)('%s: no value of the wrong type ends in a fault of ours', (_, read) => {
  const text = readFileSync(join(import.meta.dirname, '../reference/preview/shop.yaml'), 'utf8')
  const document = parseSpec(text).document as OpenApiDocument
  for (const [section, name, ...rest] of changedOnce(document, document)) {
    try {
      // Another object, as each text gives another document.
      read({ document: { ...document }, path: section === 'paths' && rest.length > 1 ? name : undefined })
    } catch (error) {
      // A reference that leads nowhere is refused in words.
      expect(String(error), [section, name, ...rest].join(' > ')).toMatch(
        /^Error: (Broken|Only in-document) reference/,
      )
    }
  }
})
