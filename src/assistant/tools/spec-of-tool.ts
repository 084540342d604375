/*
 * Gives tools the text, the parsed document and the inventory of its operations, all three from
 * one reading, so that they agree with each other.
 */
import { flushEdits } from '../../base/held-edits'
import { readWholeText } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { buildApiInventory } from '../../openapi/inventory/build-inventory'
import type { SpecOfTool } from './assistant-tool'

/** A document as it stands now; no text where there is none. */
export async function readSpecOfTool(documentId: string): Promise<SpecOfTool> {
  // Held edits must reach the store before its state is read, or the tool would see older text.
  flushEdits()
  const { documents } = useDocumentStore.getState()
  const text = documents.find(({ id }) => id === documentId)?.value ?? ''
  const document = await readWholeText(documentId, text)
  return { text, document, inventory: buildApiInventory(document) }
}
