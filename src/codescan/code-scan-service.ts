import { type Answer, granted } from '../bridge/answers'
import type { codeScanApi } from '../bridge/services/code-scan'
import { i18n } from '../locales/i18n'
import type { OpenApiDocument } from '../openapi/document'

export const isCodeScanAvailable = (): boolean => window.codeScanApi !== undefined

/** The host's part of a scan. A browser tab has none, and whoever asks there is told so. */
export function codeScan(): ReturnType<typeof codeScanApi> {
  if (!window.codeScanApi) throw new Error(i18n.t('codeScan.desktopOnly'))
  return window.codeScanApi
}

/** The document of such an answer. Fails when it broke a rule of OpenAPI. */
export function validDocument(
  answer: Answer<{ document: OpenApiDocument; documentValid: boolean }>,
): OpenApiDocument {
  const { document, documentValid } = granted(answer)
  if (!documentValid) throw new Error(i18n.t('codeScan.invalidDocument'))
  return document
}
