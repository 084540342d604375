import { useEffect, useRef, useState } from 'react'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { changeText, tryToChange } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { flushEdits, holdEdit } from '../../editor/pending-edits'
import type { OpenApiDocument, Schema } from '../../openapi/document'
import { asWritten } from '../../openapi/text/as-written'
import { sameValue } from '../../openapi/text/same-value'
import { getAt, type SchemaPath, setAt } from '../model/paths'
import { newHistory, type TreeHistory } from '../tree/use-schema-tree'
import { EarlierTexts } from './earlier-texts'
import { mergeEdit } from './merge-edit'

const pause = 300

/** What leads back through the edits of one schema, also once another was looked at. */
export interface DesignMemory {
  steps: TreeHistory
  texts?: EarlierTexts
}

export const newMemory = (): DesignMemory => ({ steps: newHistory() })

/**
 * A schema of the active document while it is being designed. Its edits reach the document's text when they pause, and
 * before anybody else changes or saves the document. For a component that lives as long as the path stays the same.
 */
export function useDocumentSchema(documentId: string, path: SchemaPath, memory = newMemory()) {
  const stored = useActiveSpec(({ document }) => getAt(document, path)) as Schema
  const textNow = () => useDocumentStore.getState().documents.find(({ id }) => id === documentId)?.value ?? ''
  /** Only the text knows where a property called "10" stands. */
  const inOrder = () => asWritten(textNow(), stored, path) as Schema
  const [{ seen, shown, sent }, setState] = useState(() => ({
    seen: stored,
    shown: inOrder(),
    sent: [] as Schema[],
  }))
  if (seen !== stored) {
    // Reading a long document takes a while: what comes back may be an edit that others have followed since.
    const own = sent.findIndex((schema) => sameValue(schema, stored, false))
    setState({ seen: stored, shown: own < 0 ? inOrder() : shown, sent: sent.slice(0, own + 1) })
  }

  const [earlier] = useState(() => (memory.texts ??= new EarlierTexts(shown, textNow())))

  const waiting = useRef<{
    before: Schema
    schema: Schema
    timer: ReturnType<typeof setTimeout>
    release: () => void
  }>(undefined)
  function write() {
    if (!waiting.current) return
    const { before, schema, timer, release } = waiting.current
    waiting.current = undefined
    clearTimeout(timer)
    release()
    flushEdits()
    earlier.keep(textNow())
    const text = earlier.textOf(schema)
    // What was typed into a long text a moment ago may not have been read yet.
    const change = (document: OpenApiDocument) =>
      setAt(document, path, mergeEdit(before, schema, getAt(document, path))) as OpenApiDocument
    if (text !== undefined) changeText(documentId, () => text)
    else if (!tryToChange(documentId, 'Designing a schema', change)) return
    earlier.note(schema, textNow())
  }
  useEffect(() => write, [])

  function change(schema: Schema) {
    setState((state) => ({ ...state, shown: schema, sent: [schema, ...state.sent] }))
    clearTimeout(waiting.current?.timer)
    const { before = shown, release = holdEdit(write) } = waiting.current ?? {}
    waiting.current = { before, schema, timer: setTimeout(write, pause), release }
  }
  return [shown, change] as const
}
