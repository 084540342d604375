import { useEffect, useRef, useState } from 'react'
import { HeldEdit } from '../../base/held-edits'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { tryToChange } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument, Schema } from '../../openapi/document'
import { asWritten } from '../../openapi/text/as-written'
import { getAt, type SchemaPath, setAt } from '../model/paths'
import { mergeEdit } from './merge-edit'
import { nameNow } from './renamed-schema'

interface WaitingEdit {
  before: Schema
  schema: Schema
  /** Where it is being typed, if it is. */
  field?: string
}

/**
 * A schema of the active document while it is being designed. Its edits reach the document's text when they pause, and
 * before anybody else changes or saves the document. For a component that lives as long as the path stays the same.
 */
export function useDocumentSchema(documentId: string, path: SchemaPath) {
  const stored = useActiveSpec(({ document }) => getAt(document, path)) as Schema
  /** Only the text knows where a property called "10" stands. */
  const inOrder = () => {
    const { documents } = useDocumentStore.getState()
    return asWritten(documents.find(({ id }) => id === documentId)?.value ?? '', stored, path) as Schema
  }
  const [{ seen, shown, isWaiting }, setState] = useState(() => ({
    seen: stored,
    shown: inOrder(),
    isWaiting: false,
  }))
  // What waits here is joined with what others have written.
  if (seen !== stored) setState({ seen: stored, shown: isWaiting ? shown : inOrder(), isWaiting })

  const waiting = useRef<WaitingEdit>(undefined)
  const [held] = useState(() => {
    function write() {
      const { before, schema, field } = waiting.current!
      waiting.current = undefined
      setState((state) => ({ ...state, isWaiting: false }))
      // What was typed into a long text a moment ago may not have been read yet.
      const change = (document: OpenApiDocument) => {
        const home = path.slice(0, -1)
        const place = [...home, nameNow(getAt(document, home), String(path.at(-1)), before)]
        return setAt(document, place, mergeEdit(before, schema, getAt(document, place))) as OpenApiDocument
      }
      tryToChange(documentId, 'Designing a schema', change, field)
    }
    return new HeldEdit(write)
  })
  useEffect(() => () => held.flush(), [held])

  /** @param field where it is typed, if it is: anything else is a step of its own */
  function change(schema: Schema, field?: string) {
    // To write one edit makes cells hand out what is typed in them, which is another.
    while (waiting.current && (field === undefined || waiting.current.field !== field)) held.flush()
    setState((state) => ({ ...state, shown: schema, isWaiting: true }))
    waiting.current = { before: waiting.current?.before ?? shown, schema, field }
    held.hold()
  }
  return [shown, change] as const
}
