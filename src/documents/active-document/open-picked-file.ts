/*
 * Turns a file that the user picked into an open document. If a path can be found for it,
 * openPaths opens it there; otherwise its text must be of the openapi format and read as a record
 * before importText adds it. What fails on the way is thrown and caught here, so callers find it
 * in the store's error and not in a rejected promise.
 */
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import { importFormatOf, MAX_IMPORT_BYTES, openablePathOf } from '../import/import-format'
import { readText } from '../read-document'
import { useDocumentStore } from '../use-document-store'

/** Opens an OpenAPI file as it stands: where it lies, or else as a new document. A failure shows above the document. */
export async function openPickedFile(file: File): Promise<void> {
  const { openPaths, importText } = useDocumentStore.getState()
  try {
    // Checked before the text is read, so that a huge file is not loaded first.
    if (file.size > MAX_IMPORT_BYTES) throw new Error('Choose an OpenAPI file smaller than 5 MB.')
    const text = await file.text()
    const format = importFormatOf(file.name, text)
    const path = openablePathOf(file, text, format)
    if (path) {
      const [failure] = (await openPaths([path])).failures
      if (failure) throw new Error(failure.error)
      return
    }
    if (format !== 'openapi' || !isRecord(await readText(text))) {
      throw new Error('The selected file is not an OpenAPI document.')
    }
    const added = await importText(file.name, text)
    if (!added.ok) throw new Error(added.error || 'Import failed.')
  } catch (error) {
    useDocumentStore.setState({ error: errorText(error), errorCode: null })
  }
}
