import { Download } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { BrokenTextNotice } from '../../documents/active-document/broken-text-notice'
import { useDocumentStore } from '../../documents/use-document-store'
import { WorkspaceDocumentSelect } from '../../documents/workspace-document-select'
import { openExternal } from '../../platform/open-external'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { createFrozenSelector } from '../../ui-kit/keep-alive'
import { DocumentPlaceholder } from '../../ui-kit/placeholders'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { selfHostPageUrl } from '../export/docs-page'
import type { DocsFormat } from '../export/run-docs-export'
import { normalizeSpecForPreview } from '../model/normalize-for-preview'
import { defaultViewerOptions } from '../translated/default-viewer-options'
import { DocumentSettings } from '../translated/document-settings'
import { LocalizedSpecleaf } from '../translated/localized-specleaf'
import { useDocumentationHosting } from './hosting/use-documentation-hosting'
import { NoDocument } from './no-document'
import { useDocsExport } from './use-docs-export'
import { useProtocolDocsEditor } from './use-protocol-docs-editor'
import './docs-tool.css'

const useFrozenDocuments = createFrozenSelector(useDocumentStore)

/** Shows the active document as documentation, and hands that out. */
export default function DocsToolBody() {
  const { t } = useTranslation()
  const activeId = useFrozenDocuments((state) => state.activeId)
  const hasDocuments = useFrozenDocuments(({ documents }) => documents.some(({ closed }) => !closed))
  const { edit, editor } = useProtocolDocsEditor()
  const { controls, bar } = useDocumentationHosting()
  const [importError, setImportError] = useState('')
  useEffect(() => setImportError(''), [activeId])

  return (
    <div className="kr-docs-tool">
      {editor}
      <div className="kr-docs-tools">
        {hasDocuments ? <WorkspaceDocumentSelect title /> : <span>{t('shell.sidebar.currentDocument')}</span>}
        {importError && <span role="alert">{importError}</span>}
        {controls}
        {selfHostPageUrl && (
          <Button variant="ghost" onClick={() => void openExternal(selfHostPageUrl!)}>
            {t('docs.export.selfHostLink')}
          </Button>
        )}
        <DownloadMenu />
        <DocumentSettings />
      </div>
      {bar}
      <BrokenTextNotice />
      {activeId ? <Documentation onEdit={edit} /> : <NoDocument onError={setImportError} />}
    </div>
  )
}

function DownloadMenu() {
  const { t } = useTranslation()
  const { percent, error, download, cancel } = useDocsExport()
  const isBlank = useFrozenDocuments(
    ({ documents, activeId }) => !/\S/.test(documents.find(({ id }) => id === activeId)?.value ?? ''),
  )
  const isRunning = percent !== undefined
  return (
    <>
      {error && <span role="alert">{error}</span>}
      <DropdownMenu
        ariaLabel={t('docs.export.download')}
        showCheck={false}
        minWidth={176}
        items={[
          { value: 'markdown', label: t('docs.export.markdown') },
          { value: 'html', label: t('docs.export.html') },
        ]}
        onSelect={(format) => void download(format as DocsFormat)}
        trigger={
          <Button leadingIcon={<Download />} disabled={isBlank || isRunning}>
            {t(isRunning ? 'docs.export.preparing' : 'docs.export.download')}
          </Button>
        }
      />
      {isRunning && (
        <Button variant="ghost" onClick={cancel}>
          {`${t('common.cancel')} · ${percent}%`}
        </Button>
      )}
    </>
  )
}

function Documentation({ onEdit }: { onEdit: ReturnType<typeof useProtocolDocsEditor>['edit'] }) {
  const { t } = useTranslation()
  const { document, isBroken } = useActiveSpec((state) => state)
  const theme = useThemeStore((state) => state.currentTheme)
  const placeholder = <DocumentPlaceholder label={t('docs.loading')} />
  // Neither read nor refused yet.
  if (!document && !isBroken) return placeholder
  return (
    <ChunkErrorBoundary scope="docs-tool-body" loading={placeholder}>
      <LocalizedSpecleaf
        input={document ? normalizeSpecForPreview(document) : activeText()}
        onEditOperation={onEdit}
        editOperationLabel={t('protocolDocs.edit')}
        controlledTheme={theme}
        style={{ height: '100%', minHeight: 0 }}
        header={defaultViewerOptions}
      />
    </ChunkErrorBoundary>
  )
}

/** The viewer tells what is wrong with a text that never could be read, unless there is nothing in it. */
function activeText(): string | undefined {
  const { documents, activeId } = useDocumentStore.getState()
  return documents.find(({ id }) => id === activeId)?.value.trim() || undefined
}
