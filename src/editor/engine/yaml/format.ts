import { format } from 'jsonc-parser'
import { applyEdits } from '../apply-edits'
import { commentedTree } from './commented-tree'
import { readEvents, type YamlEvents } from './event-reader'
import { present } from './present'
import { defaultMaxDepth } from './read'
import { buildTree, type SourceDocument } from './source-tree'
import { tidyLines } from './tidy-lines'
import { presenterDefaults } from './write'
import { YamlError } from './yaml-error'

/** Lays a document out afresh without changing its value, comments or spellings. JSON stays JSON. */
export function formatYaml(text: string): string {
  if (text.trim() === '') return text
  if (isJson(text)) {
    const layout = { insertSpaces: true, tabSize: 2, insertFinalNewline: /[\r\n]$/.test(text) }
    return applyEdits(text, format(text, undefined, layout))
  }
  const formatted = formatLines(text.replaceAll(/\r\n?/g, '\n'))
  return text.includes('\r\n') ? formatted.replaceAll('\n', '\r\n') : formatted
}

const jsonParts =
  /\s+|"[^"\\\n]*(?:\\.[^"\\\n]*)*"|[{}[\],:]|true|false|null|-?\d[\d.eE+-]*|\/\/.*|\/\*[\s\S]*?\*\//g

/** Also when it is not valid, as long as every word in it is one of JSON's: with others it could still be YAML. */
const isJson = (text: string): boolean => /^\s*[{[]/.test(text) && text.replace(jsonParts, '') === ''

function formatLines(text: string): string {
  let source: YamlEvents
  let documents: SourceDocument[]
  try {
    source = readEvents(text, defaultMaxDepth)
    documents = buildTree(text, source.events)
  } catch (error) {
    // Brackets that don't read as anything have no lines to tidy.
    if (error instanceof YamlError) return /^\s*[{[]/.test(text) ? text : tidyLines(text)
    throw error
  }
  const [document, second] = documents
  const root = document?.root
  const isFilled = (root?.kind === 'mapping' || root?.kind === 'sequence') && root.items.length > 0
  // Nothing to lay out, or more than one root could hold.
  if (!isFilled || second || document!.start.directives.length > 0) return text
  const contents = commentedTree(text, root, source.comments)
  const written = present([{ contents, directives: [], explicitStart: false, explicitEnd: false }], {
    ...presenterDefaults,
    lineWidth: -1,
  })
  // The last line breaks may belong to a text that keeps them.
  return text.endsWith('\n') || written.endsWith('\n\n') ? written : written.slice(0, -1)
}
