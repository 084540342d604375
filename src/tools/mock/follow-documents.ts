import { onFilesBesideChanged } from '../../documents/active-document/files-beside'
import { textWithFiles } from '../../documents/read-document'
import { useDocumentStore } from '../../documents/use-document-store'

/** Shorter than the one after which the assistant goes on: it is told what the mock servers answer. */
const pause = 150

/** Lets running mock servers answer what their documents say, whoever changes these. To be called once. */
export function followDocuments(): void {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  const updateSoon = (id: string) => {
    clearTimeout(timers.get(id))
    timers.set(
      id,
      setTimeout(() => void update(id).catch(() => {}), pause),
    )
  }
  useDocumentStore.subscribe(({ documents }, before) => {
    if (documents === before.documents) return
    const known = new Map(before.documents.map(({ id, value }) => [id, value]))
    for (const { id, value } of documents) if (known.has(id) && known.get(id) !== value) updateSoon(id)
  })
  onFilesBesideChanged(updateSoon)
}

async function update(documentId: string): Promise<void> {
  const mocks = (await window.mockApi?.list())?.mocks ?? []
  const text = useDocumentStore.getState().documents.find(({ id }) => id === documentId)?.value
  if (text && mocks.some((mock) => mock.documentId === documentId)) {
    // A text that is half written changes nothing; the next one will.
    await window.mockApi!.update(documentId, await textWithFiles(documentId, text))
  }
}
