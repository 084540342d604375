import { useEffect, useState } from 'react'
import { isRecord } from '../base/record'
import { inSteps } from '../base/steps'
import { granted } from '../bridge/answers'
import type { OpenApiDocument } from '../openapi/document'
import { readSpec, recallSpec } from '../openapi/parse-spec'
import type { DocumentText } from '../openapi/reading/whole-document'
import { saysByItself } from '../openapi/secrets/says-word'
import { secretsOfDocument } from '../openapi/secrets/secrets-of-document'
import { useDebouncedValue } from '../platform/files/use-debounced-value'
import { keepsSecrets, speaksOpenly } from '../platform/secrets-of-page'
import { openSpecReader } from '../platform/spec-reader'
import { whenRead } from './active-document/active-spec'
import { filesOf, readWithFiles } from './active-document/files-beside'
import { useDocumentStore, useFrozenDocuments } from './use-document-store'
import { activeDocument } from './workspace-document'
import { workspaceHost } from './workspace-host'

/** A longer text is parsed in a worker. */
const longText = 49_152

/** The text of any open document as it stands now. */
export async function textOfDocument(id: string): Promise<string> {
  const record = useDocumentStore.getState().documents.find((each) => each.id === id)
  if (!record) throw new Error('This document is not open any more.')
  // Texts of documents that nobody has looked at yet are still with the host.
  return (record.loaded === false ? granted(await workspaceHost()!.loadDocument(id)).document : record).value
}

/**
 * What any open document says as it stands now: with its other files, in the terms of version 3. Who edits it reads its
 * text.
 */
export async function readDocument(id: string): Promise<OpenApiDocument> {
  const document = await readText(await textOfDocument(id))
  if (!isRecord(document)) throw new Error('The document is not a valid OpenAPI specification.')
  return readWithFiles(id, document)
}

/** The same for who has its text already; nothing where that can't be read. */
export async function readWholeText(id: string, text: string): Promise<OpenApiDocument | undefined> {
  const document = await readText(text).catch(() => undefined)
  return isRecord(document) ? readWithFiles(id, document) : undefined
}

/** An open document for another process, which has to read it anew. */
export async function textWithFiles(id: string, text: string): Promise<DocumentText> {
  const document = await readText(text).catch(() => undefined)
  return { text, files: isRecord(document) ? await filesOf(id, document) : undefined }
}

/** What a text says, read-only. Of a long one that is neither JSON nor YAML: null. */
export async function readText(text: string): Promise<unknown> {
  if (text.length < longText) return readSpec(text).document
  await whenRead(text)
  const known = recallSpec(text)
  if (known) return known.document
  return new Promise((done) => {
    const reader = openSpecReader((document) => {
      reader.close()
      done(document)
    })
    reader.read(text)
  })
}

/** An open document as it was when the typing last paused; nothing while it is read, or when it can't be. */
export function useReadDocument(id: string): { id: string; document: OpenApiDocument } | undefined {
  const text = useFrozenDocuments(({ documents }) => documents.find((each) => each.id === id)?.value)
  const settled = useDebouncedValue(text, 150, id)
  const [read, setRead] = useState<{ id: string; document: OpenApiDocument }>()
  useEffect(() => {
    if (!id || settled === undefined) return
    let isOvertaken = false
    readDocument(id).then(
      (document) => !isOvertaken && setRead({ id, document }),
      () => !isOvertaken && setRead(undefined),
    )
    return () => {
      isOvertaken = true
    }
  }, [id, settled])
  return read?.id === id ? read : undefined
}

speaksOpenly((word, asItsOwn) =>
  useDocumentStore
    .getState()
    .documents.some(({ value }) => (asItsOwn ? saysByItself(value, word) : value.includes(word))),
)

keepsSecrets(async () => {
  const text = activeDocument(useDocumentStore.getState())?.value ?? ''
  return inSteps(secretsOfDocument(await readText(text).catch(() => undefined)))
})
