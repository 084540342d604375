/*
 * Applies several edits to the operations of published example documents, written in different
 * styles, and checks that the new text keeps what an edit leaves alone. The text is parsed twice:
 * parseSpecCached gives the objects that are edited, parseDocument the place of each operation in
 * the text. The edits change only objects; updateSpecText then brings the text in line with them,
 * and the original source of each untouched operation is looked up in its result.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isNode, isScalar, parseDocument, visit } from 'yaml'
import type { OpenApiDocument } from '../document'
import { moveOperation } from '../move-operation'
import { encodePointer } from '../navigation/read-members'
import { parseSpecCached } from '../parse-spec'
import { operationsOf, type PlacedOperation, withChangedOperation } from '../reading/operations'
import { updateSpecText } from '../update-spec'
import { deletePart } from './delete-part'
import { moveOperationToFolder, renameFolder } from './folders'

const published = ['petstore', 'callbacks', 'parameters-common']
const read = (name: string) =>
  readFileSync(
    join(import.meta.dirname, '../../../node_modules/@readme/oas-examples/3.0/yaml', `${name}.yaml`),
    'utf8',
  )

/** Above or beside each other member, so that whatever moves has some to lose. */
function withComments(text: string): string {
  // Pairs 4, 8 and 12 get a comment above the key, pairs 2, 6 and 10 one beside the value where
  // that is a scalar on one line. The running number makes each comment distinct, so a lost or
  // doubled one shows.
  const document = parseDocument(text)
  let count = 0
  visit(document, {
    Pair: (_, { key, value }) => {
      if (++count % 4 === 0 && isNode(key)) key.commentBefore = ` above ${count}.`
      if (count % 4 === 2 && isScalar(value) && !/\n/.test(String(value.value)))
        value.comment = ` beside ${count}.`
    },
  })
  return document.toString({ lineWidth: 80 })
}

const styles: Record<string, (text: string) => string> = {
  'YAML with comments': withComments,
  'YAML from Windows': (text) => withComments(text).replaceAll('\n', '\r\n'),
  'JSON with tabs': (text) => JSON.stringify(parseSpecCached(text), null, '\t'),
  'JSON on one line': (text) => JSON.stringify(parseSpecCached(text)),
}

type Edit = (document: OpenApiDocument, place: PlacedOperation) => OpenApiDocument
const edits: Record<string, Edit> = {
  delete: (document, { path, method }) => deletePart(document, encodePointer('paths', path, method)),
  'move to another path': (document, place) =>
    moveOperation(document, place, { ...place, path: `/moved${place.path}` }, place.operation),
  'change its summary': (document, place) =>
    withChangedOperation(document, place, { ...place.operation, summary: 'New: #1' }),
  'put into a folder': (document, place) => moveOperationToFolder(document, place, 'New'),
  'rename its folder': (document, { operation: { tags } }) =>
    tags?.[0] ? renameFolder(document, tags[0], 'Renamed') : document,
}

/**
 * Sorted, because a moved operation takes its comments to another place. The JSON styles have
 * none, and match then gives null.
 */
const commentsIn = (text: string) => text.match(/# (?:above|beside) \d+\./g)?.sort() ?? []

test.each(Object.keys(styles))(
  '%s: each edit of each operation leaves all others as they were written',
  (style) => {
    for (const name of published) {
      const text = styles[style]!(read(name))
      const document = parseSpecCached(text) as OpenApiDocument
      const written = parseDocument(text, { uniqueKeys: false })
      const sourceOf = ({ path, method }: PlacedOperation) => {
        // The argument true asks for the node instead of its plain value, as only the node has a
        // range. Its first two numbers are where the value starts and ends.
        const [start, end] = (written.getIn(['paths', path, method], true) as { range: [number, number] })
          .range
        return text.slice(start, end)
      }
      const all = operationsOf(document).map((place) => ({ ...place, source: sourceOf(place) }))
      for (const [edit, apply] of Object.entries(edits)) {
        for (const place of all) {
          const wanted = apply(document, place)
          const where = `${name}: ${edit} ${place.method} ${place.path}`
          // Fails when the new text holds anything else.
          const edited = updateSpecText(text, wanted)
          // Compared by identity: an edit shares the operations that it does not change, so one
          // that was rebuilt drops out of the check, and so does a deleted one.
          const kept = new Set(operationsOf(wanted).map(({ operation }) => operation))
          const lost = all.filter(({ operation, source }) => kept.has(operation) && !edited.includes(source))
          expect(lost, where).toEqual([])
          // A deleted operation may take its comments along; after the other edits all must still
          // be there.
          if (edit !== 'delete') expect(commentsIn(edited), where).toEqual(commentsIn(text))
        }
      }
    }
  },
)
