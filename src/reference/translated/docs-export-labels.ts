import { callouts } from '../../ui-kit/markdown/callouts'
import type { DocsExportLabels } from '../model/markdown/document-markdown'
import { docsViewerMessages } from './docs-viewer-messages'

/** @param language of the texts that `translate` answers */
export const docsExportLabels = (translate: (key: string) => string, language: string): DocsExportLabels => ({
  language,
  operationMessages: docsViewerMessages(translate),
  callouts: Object.fromEntries(callouts.map((kind) => [kind, translate(`baseUi.callout.${kind}`)])),
  version: translate('docs.export.version'),
  baseUrl: translate('docs.export.baseUrl'),
  tableOfContents: translate('docs.export.tableOfContents'),
  noOperations: translate('docs.export.noOperations'),
  placeholders: translate('docs.export.placeholders'),
  generatedBy: translate('docs.export.generatedBy'),
  selfHostLabel: translate('docs.export.selfHostLabel'),
  selfHostTitle: translate('docs.export.selfHostTitle'),
})
