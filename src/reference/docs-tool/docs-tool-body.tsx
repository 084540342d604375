/*
 * Lays out the documentation screen: a tool bar, what is told about publishing, and the pages of
 * the active document. Publishing state is taken from `useHosting` once and the same object goes
 * to the controls and to the bar, so the two agree. The inner component chooses between a
 * placeholder, the notice of a broken text, an invitation to write a first operation, and the
 * viewer. What a reader starts in the viewer leaves it through callbacks: editing goes to the
 * protocol editor held by the outer component, the rest to the text and test screens.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { selfHostPageUrl } from '../../base/web-addresses'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { BrokenText, BrokenTextNotice } from '../../documents/active-document/broken-text'
import { openInTest, openInText } from '../../documents/active-document/current-operation'
import { DocumentServers } from '../../documents/servers/document-servers'
import { useFrozenDocuments } from '../../documents/use-document-store'
import { WorkspaceDocumentSelect } from '../../documents/workspace-document-select'
import type { OpenApiDocument } from '../../openapi/document'
import { openExternal } from '../../platform/open-external'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { EmptyState } from '../../ui-kit/empty-state'
import { Route } from '../../ui-kit/icons'
import { DocumentPlaceholder } from '../../ui-kit/placeholders'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import type { SpecleafProps } from '..'
import { normalizeSpecForPreview } from '../model/normalize-for-preview'
import { defaultViewerOptions } from '../translated/default-viewer-options'
import { DocumentSettings } from '../translated/document-settings'
import { LocalizedSpecleaf } from '../translated/localized-specleaf'
import { activeText } from './active-text'
import { DownloadMenu } from './download-menu'
import { HostingBar } from './hosting/hosting-bar'
import { HostingControls } from './hosting/hosting-controls'
import { useHosting } from './hosting/use-hosting'
import { NoDocument } from './no-document'
import { useCurrentOperation } from './use-current-operation'
import { useProtocolDocsEditor } from './use-protocol-docs-editor'
import '../../ui-kit/tool-bar.css'
import './docs-tool.css'

interface DocsToolBodyProps extends Pick<SpecleafProps, 'renderOperationStatus'> {
  /** What leads on from a document that has no operations yet. */
  firstOperation?: ReactNode
}

/** Shows the active document as documentation, and hands that out. */
export default function DocsToolBody({ firstOperation, ...actions }: DocsToolBodyProps) {
  const { t } = useTranslation()
  const activeId = useFrozenDocuments((state) => state.activeId)
  // Closed documents are still in the store but do not count: with nothing but closed ones, a
  // plain label takes the place of the select.
  const hasDocuments = useFrozenDocuments(({ documents }) => documents.some(({ closed }) => !closed))
  const { edit, editor } = useProtocolDocsEditor()
  const hosting = useHosting()

  // The key on `Documentation` mounts it anew for each active document, so no state inside it
  // passes from one document to the next. `editor` stands outside of it and is not remounted along
  // with it.
  return (
    <div className="kr-tool kr-docs-tool">
      {editor}
      <div className="kr-tool-bar kr-docs-tools">
        {hasDocuments ? <WorkspaceDocumentSelect /> : <span>{t('shell.sidebar.currentDocument')}</span>}
        <HostingControls {...hosting} />
        {selfHostPageUrl && (
          <Button variant="ghost" onClick={() => void openExternal(selfHostPageUrl!)}>
            {t('docs.export.selfHostLink')}
          </Button>
        )}
        <DownloadMenu />
        {/* Its pages show them to whoever reads it. */}
        <DocumentServers iconOnly />
        <DocumentSettings />
      </div>
      <HostingBar {...hosting} />
      <BrokenTextNotice />
      {activeId ? (
        <Documentation key={activeId} {...actions} firstOperation={firstOperation} onEditOperation={edit} />
      ) : (
        <NoDocument />
      )}
    </div>
  )
}

/**
 * The order of the exits matters. Past the first one, a missing document means that the text was
 * refused; past the second, that the text is blank as well. So the viewer gets either a document
 * or, for a blank text, no input.
 */
function Documentation({
  firstOperation,
  ...actions
}: DocsToolBodyProps & Pick<SpecleafProps, 'onEditOperation'>) {
  const { t } = useTranslation()
  // Mind the names: `document` is the store's `whole`, the one that is shown. The store's own
  // `document` is `written` here and serves only to tell that waiting is still right.
  const { whole: document, isBroken, document: written } = useActiveSpec((state) => state)
  const theme = useThemeStore((state) => state.currentTheme)
  const current = useCurrentOperation()
  const placeholder = <DocumentPlaceholder label={t('docs.loading')} />
  // Neither read nor refused yet.
  if (!document && (written || !isBroken)) return placeholder
  // In an empty text nothing is wrong yet: the viewer says how to begin.
  if (!document && activeText().trim()) return <BrokenText />
  // A document with `paths: {}` and no webhooks gets the invitation; one with a single webhook
  // goes to the viewer. Without `firstOperation` an empty document goes there too.
  if (firstOperation && document && isEmpty(document)) {
    return (
      <EmptyState icon={<Route />} title={t('preview.emptyTitle')} description={t('preview.emptyText')}>
        {firstOperation}
        <Button onClick={() => openInText()}>{t('preview.switchToYaml')}</Button>
      </EmptyState>
    )
  }
  const input = document ? normalizeSpecForPreview(document) : undefined
  // `current` is spread after `actions`, so it wins where both have a property of the same name.
  return (
    <ChunkErrorBoundary scope="docs-tool-body" shows={input} loading={placeholder}>
      <LocalizedSpecleaf
        input={input}
        {...actions}
        {...current}
        onOpenSource={openInText}
        onTestOperation={openInTest}
        editOperationLabel={t('protocolDocs.edit')}
        controlledTheme={theme}
        style={{ height: '100%', minHeight: 0 }}
        header={defaultViewerOptions}
      />
    </ChunkErrorBoundary>
  )
}

/** One that lacks its paths altogether is wrong, and the viewer says so. */
const isEmpty = ({ paths, webhooks }: OpenApiDocument): boolean =>
  paths !== undefined && Object.keys({ ...paths, ...webhooks }).length === 0
