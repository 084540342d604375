import { dump } from 'js-yaml'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { granted } from '../../bridge/answers'
import { changeText } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { completeNames } from '../../openapi/edit/complete-names'
import { updateSpecText } from '../../openapi/update-spec'
import { codeScan } from '../code-scan-service'
import type { ScanResult } from '../model/records'
import { referenceOf } from '../model/routes'
import { mergeScanReview, scanMark } from '../model/scan-marks'
import { scannedDocumentName } from '../model/scanned-document-name'
import { withEarlier, withStateOfCode } from '../model/state-of-code'
import { mergeInto, readDocumentText, type ScanStart } from './begin-with-document'
import { useLiveScan } from './live-scan'
import { rememberFolder, withFolder } from './scanned-folders'

const { getState: get, setState: set } = useLiveScan

/** Makes a new document of what was found. */
export const createSpecification = (): Promise<boolean> =>
  importInto(undefined, async ({ project, document, sidecar }) => {
    const { [scanMark]: _, ...rest } = completeNames(mergeScanReview(document, project.operations))
    // The document is no file yet; most are saved into the folder that they came from.
    const marked = withStateOfCode({ ...rest, [scanMark]: { root: '.' } }, sidecar)
    const text = dump(marked, { lineWidth: -1, noRefs: true })
    const name = scannedDocumentName(project.title, get().root)
    const added = await useDocumentStore.getState().importText(name, text)
    if (!added.ok) throw new Error(added.error)
    return added.documentId
  })

/** Brings the document up to date that an earlier scan of this folder went into. */
export const updateSpecification = (start: ScanStart): Promise<boolean> =>
  importInto(start.documentId, async (result) => {
    const { documentId } = start
    const { select, save } = useDocumentStore.getState()
    await select(documentId)
    flushEdits()
    const text = documentOf(documentId)?.value ?? ''
    const current = await readDocumentText(text)
    if (!current) throw new Error(i18n.t('codeScan.mergeInvalidCurrent'))
    const completed = await completedFor(start, text, current, result)
    const named = withFolder(completeNames(completed, current), documentId, get().root)
    const merged = withStateOfCode(named, result.sidecar)
    changeText(documentId, (latest) => {
      if (latest !== text) throw new Error(i18n.t('codeScan.mergeConcurrentChange'))
      return updateSpecText(text, merged)
    })
    // One that was never saved has no file yet, and stays as safe as it was.
    if (documentOf(documentId)?.path && !(await save(documentId))) {
      throw new Error(i18n.t('codeScan.mergeSaveFailed'))
    }
    return documentId
  })

const documentOf = (id: string) =>
  useDocumentStore.getState().documents.find((document) => document.id === id)

/** Both what was completed in the scan and what has been written into the document since that began. */
async function completedFor(
  start: ScanStart,
  text: string,
  current: OpenApiDocument,
  { document, project }: ScanResult,
): Promise<OpenApiDocument> {
  const completed = mergeScanReview(document, project.operations)
  if (text === start.text) return completed
  const begun = await readDocumentText(start.text)
  const merged = await mergeInto(current, completed, { routes: [], document: begun })
  const operations = project.operations.map((operation) => ({
    ...operation,
    differences: merged.differences[referenceOf(operation)] ?? operation.differences,
  }))
  return mergeScanReview(merged.document, operations)
}

/**
 * Answers whether there is nothing left to say.
 *
 * @param write answers the id of the document that now holds what was found
 */
async function importInto(
  target: string | undefined,
  write: (result: ScanResult) => Promise<string>,
): Promise<boolean> {
  const { step, result, root } = get()
  if (step !== 'result' || !result?.documentValid) return false
  set({ step: 'importing', target, error: '' })
  try {
    rememberFolder(await write(result), root)
    const warning = await keepSnapshot(result)
    if (!warning) return true
    set({ step: 'finished', warning })
  } catch (error) {
    set({ step: 'result', error: errorText(error) })
  }
  return false
}

/** The next scan is compared with this one. Answers what the user has to know when it can't be. */
async function keepSnapshot({ sidecar }: ScanResult): Promise<string | undefined> {
  try {
    const { root, previousSidecar } = get()
    granted(await codeScan().writeSidecar(root, withEarlier(sidecar, previousSidecar)))
    return undefined
  } catch (error) {
    return i18n.t('codeScan.sidecarFailed', { error: errorText(error) || 'unknown' })
  }
}
