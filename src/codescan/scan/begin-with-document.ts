import { isRecord } from '../../base/record'
import { granted } from '../../bridge/answers'
import { readText, textOfDocument } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { codeScan } from '../code-scan-service'
import { unchangedRoutes } from '../model/compare-sidecars'
import { inDocument } from '../model/in-document'
import type { MergedScan } from '../model/merge-scan'
import type { ScanOperation, ScanResult, ScanSidecar } from '../model/records'
import { asCorrectedIn, withCorrected } from '../model/right-addresses'
import { snapshotFor } from '../model/state-of-code'
import { documentFrom } from './scanned-folders'

/** The document that a scan goes into, as it was when the scan was brought into it. */
export interface ScanStart {
  documentId: string
  text: string
  /** How many of its routes the code has elsewhere now. */
  moved: number
}

export interface BegunResult {
  result: ScanResult
  start?: ScanStart
  /** The snapshot that the document was compared with. */
  previousSidecar?: ScanSidecar
  /** What the code has and that document has not. */
  leftOut: ScanOperation[]
  error: string
}

/** What was found, as the document says it that came from this folder before. Without one it is as the code says it. */
export async function beginWithDocument(
  root: string,
  previous: ScanSidecar | null,
  found: ScanResult,
): Promise<BegunResult> {
  const target = await documentFrom(root, previous)
  if (!target) return { result: found, leftOut: [], error: '' }
  const text = await textOfDocument(target.id)
  const document = await readDocumentText(text)
  if (!document) return { result: found, leftOut: [], error: i18n.t('codeScan.mergeInvalidCurrent') }
  const known = snapshotFor(document, previous)
  const before = known ?? { routes: [] }
  const result = asCorrectedIn(document, found)
  const base = before.document && withCorrected(document, before.document as OpenApiDocument)
  const merged = await mergeInto(document, result.document, { routes: [], document: base })
  const unchanged = unchangedRoutes(before, result.sidecar)
  return {
    ...inDocument(result, merged, { document, unchanged }),
    start: { documentId: target.id, text, moved: merged.moved },
    ...(known && { previousSidecar: known }),
    error: '',
  }
}

export async function readDocumentText(text: string): Promise<OpenApiDocument | undefined> {
  const document = await readText(text).catch(() => undefined)
  return isRecord(document) ? document : undefined
}

/** The document with what is new in `found`; where both have changed something since `before`, it stays as it is. */
export async function mergeInto(
  document: OpenApiDocument,
  found: OpenApiDocument,
  before: ScanSidecar,
): Promise<MergedScan> {
  try {
    return granted(await codeScan().merge(document, found, before, { routes: [] }))
  } catch (error) {
    const reason = error instanceof Error && error.message
    throw new Error(i18n.t('codeScan.mergeFailed', { error: reason || 'unknown' }))
  }
}
