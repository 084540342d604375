import { useDocumentStore } from '../use-document-store'
import type { WorkspaceDocument } from '../workspace-document'
import { importAndTell } from './import-and-tell'
import { importFormatOf, MAX_IMPORT_BYTES } from './import-format'

/** Shows the system's dialog. A Postman collection becomes a new document; on its own it would be one without operations. */
export async function openFiles(): Promise<boolean> {
  const { documents: before, open, remove } = useDocumentStore.getState()
  const hasOpened = await open()
  const opened = useDocumentStore
    .getState()
    .documents.filter(({ id }) => !before.some((known) => known.id === id))
  const collections = opened.filter(isCollection)
  for (const { id } of collections) await remove(id)
  await importAndTell(collections.map(({ name, value }) => new File([value], name)))
  return hasOpened
}

const isCollection = ({ name, value }: WorkspaceDocument): boolean =>
  value.length <= MAX_IMPORT_BYTES && importFormatOf(name, value) === 'postman'
