import { dump } from 'js-yaml'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { isRecord } from '../../base/record'
import { granted } from '../../bridge/answers'
import { changeText } from '../../documents/active-document/edit-document'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { readSpecTree } from '../../openapi/parse-spec'
import { updateSpecText } from '../../openapi/update-spec'
import { codeScan } from '../code-scan-service'
import { unchangedRoutes } from '../model/compare-sidecars'
import type { ScanResult } from '../model/records'
import { mergeScanReview, scanMark } from '../model/scan-marks'
import { scannedDocumentName } from '../model/scanned-document-name'
import { useLiveScan } from './live-scan'

const { getState: get, setState: set } = useLiveScan

/** Makes a new document of what was found. */
export const createSpecification = (): Promise<boolean> =>
  importInto(undefined, async ({ project, document }) => {
    const { root } = get()
    const marked = mergeScanReview(document, project.operations)
    const text = dump({ ...marked, [scanMark]: { root } }, { lineWidth: -1, noRefs: true })
    const added = await useDocumentStore.getState().importText(scannedDocumentName(project.title, root), text)
    if (!added.ok) throw new Error(added.error)
    return added.documentId
  })

/** Brings the document up to date that the last scan of this folder went into. */
export const updateSpecification = (documentId: string): Promise<boolean> =>
  importInto(documentId, async (result) => {
    flushEdits()
    const text = documentOf(documentId)?.value ?? ''
    const current = readSpecTree(text)
    if (!isRecord(current)) throw new Error(i18n.t('codeScan.mergeInvalidCurrent'))
    const merged = await merge(current, result)
    changeText(documentId, (latest) => {
      if (latest !== text) throw new Error(i18n.t('codeScan.mergeConcurrentChange'))
      return updateSpecText(text, merged)
    })
    // One that was never saved has no file yet, and stays as safe as it was.
    const { save } = useDocumentStore.getState()
    if (documentOf(documentId)?.path && !(await save(documentId))) {
      throw new Error(i18n.t('codeScan.mergeSaveFailed'))
    }
    return documentId
  })

const documentOf = (id: string) =>
  useDocumentStore.getState().documents.find((document) => document.id === id)

async function merge(
  current: OpenApiDocument,
  { document, sidecar, project }: ScanResult,
): Promise<OpenApiDocument> {
  const previous = get().previousSidecar!
  const answer = await codeScan().merge(current, document, previous, sidecar)
  if (!answer.success) {
    throw new Error(i18n.t('codeScan.mergeFailed', { error: answer.error || 'unknown' }))
  }
  return mergeScanReview(answer.document, project.operations, {
    document: current,
    unchanged: unchangedRoutes(previous, sidecar),
  })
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
  const { step, result } = get()
  if (step !== 'result' || !result?.documentValid) return false
  set({ step: 'importing', target, error: '' })
  try {
    const documentId = await write(result)
    const warning = await keepSnapshot(documentId, result)
    if (!warning) return true
    set({ step: 'finished', warning })
  } catch (error) {
    set({ step: 'result', error: errorText(error) })
  }
  return false
}

/** The next scan is compared with this one. Answers what the user has to know when it can't be. */
async function keepSnapshot(documentId: string, { sidecar }: ScanResult): Promise<string | undefined> {
  try {
    granted(await codeScan().writeSidecar(get().root, { ...sidecar, documentId }))
    return undefined
  } catch (error) {
    return i18n.t('codeScan.sidecarFailed', { error: errorText(error) || 'unknown' })
  }
}
