/*
 * Shows a document as rendered documentation or as editable text, under one header that switches
 * between the two. The visual side shows one thing at a time, and the first that applies wins: an
 * applied diff, a scenario, a proposal, the document, a loading placeholder, then the empty view.
 * The header's buttons and the notices test the same conditions again, so a new kind of content
 * has to be added in both places. Both sides are kept alive while hidden, and changes to the text
 * or the view go to the caller through callbacks.
 */
import { type ComponentProps, type ReactNode, type Ref, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { partOf } from '../../base/text-change'
import { useScanReviewBadge } from '../../codescan/marks/scan-review-badge'
import { NewOperationButton } from '../../debugger/add-request/new-operation-button'
import { useOperationEditor } from '../../debugger/update-spec/use-operation-editor'
import { lookAt, openInTest, openInText } from '../../documents/active-document/current-operation'
import { DocumentServers } from '../../documents/servers/document-servers'
import { OpenApiSchemaEditor, PatchDiffPane } from '../../editor'
import type { PreviewViewMode } from '../../platform/panels/view-mode-store'
import type { ReferenceOperation, SpecleafHandle, SpecleafProps } from '../../reference'
import { useProtocolDocsEditor } from '../../reference/docs-tool/use-protocol-docs-editor'
import { defaultViewerOptions } from '../../reference/translated/default-viewer-options'
import { DocumentSettings } from '../../reference/translated/document-settings'
import { LocalizedSpecleaf } from '../../reference/translated/localized-specleaf'
import { DocumentSchemas } from '../../schema-designer/document/document-schemas'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { FileCode2, Route, TriangleAlert, X } from '../../ui-kit/icons'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { Notice } from '../../ui-kit/notice'
import { DiffPlaceholder, DocumentPlaceholder, EditorPlaceholder } from '../../ui-kit/placeholders'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { Switch } from '../../ui-kit/switch'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import { useEditorPreferencesStore } from './editor-preferences'
import { ProblemsNotice } from './problems-notice'
import { type Proposal, ProposalPreview } from './proposal-preview'
import './preview-pane.css'

/** A change that was just applied: the texts before and after it. */
export interface AppliedDiff {
  summary: string
  base: string
  result: string
  gone?: readonly string[]
  revertHint?: string
  onRevert: () => void
  onClose: () => void
}

export interface PreviewPaneProps {
  /** Keeps the source editor's undo history and place for when the document comes back. */
  documentId?: string
  viewMode: PreviewViewMode
  /**
   * The pane keeps no view mode of its own: the view changes only when the caller passes the new
   * mode back as viewMode.
   */
  onViewModeChange: (mode: PreviewViewMode) => void
  onClosePreview?: () => void
  /** The document has an operation to show. */
  hasSelectedPath: boolean
  /** There is a document, but it is still being read. */
  isLoading?: boolean
  /** What the reference viewer shows. */
  previewSpec: unknown
  /** Where its reader begins. */
  firstOperationId?: string
  yamlValue: string
  /** The editor of the text, and where it has to lead. */
  source?: Pick<ComponentProps<typeof OpenApiSchemaEditor>, 'editorRef' | 'place' | 'problems' | 'onOpenFile'>
  onYamlChange: (text: string) => void
  errorMessage?: string | null
  /** Without it the message is about the document's text. */
  onDismissError?: () => void
  /** Takes the place of the reference, as a proposal does. */
  diff?: AppliedDiff | null
  proposal?: Proposal | null
  /** A plan or a report that is looked at: it comes before a proposal. */
  scenario?: ReactNode
  /** The viewer shows another operation. */
  onOperationChange?: (operation: ReferenceOperation) => void
  /** An operation was added beside others. */
  onNewOperation?: ComponentProps<typeof NewOperationButton>['onAdded']
  /**
   * Called by the buttons in the empty view and in the error notice; the header's switch uses
   * onViewModeChange instead.
   */
  onSwitchToYaml: () => void
  /**
   * Reaches whichever viewer is on show, the document's or a proposal's.
   */
  previewRef?: Ref<SpecleafHandle>
}

/**
 * What only the document's own viewer gets. A proposal is rendered without these, so it offers no
 * editing or testing through them.
 */
type DocumentProps = Pick<
  SpecleafProps,
  | 'defaultOperationId'
  | 'onEditOperation'
  | 'editOperationLabel'
  | 'onOperationChange'
  | 'onOpenSource'
  | 'onTestOperation'
  | 'onChangeOperation'
  | 'renderOperationStatus'
>

/** The document beside the conversation: as documentation, or as its text. */
export function PreviewPane(props: PreviewPaneProps) {
  const { viewMode, onViewModeChange, onClosePreview, errorMessage, onDismissError } = props
  const { diff, proposal, scenario } = props
  const { t } = useTranslation()
  // Lets focusView find the header's checked view option once the button that had the focus is
  // gone.
  const pane = useRef<HTMLElement>(null)
  const theme = useThemeStore((state) => state.currentTheme)
  const { yamlGhost, setYamlGhost } = useEditorPreferencesStore()
  // The hook gives two halves that belong together: edit goes to the viewer as a handler, and
  // editor must be rendered for it to appear.
  const { edit, editor } = useProtocolDocsEditor()
  const operationEditor = useOperationEditor()
  const scanReviewBadge = useScanReviewBadge()
  const isVisual = viewMode === 'visual'
  // Only the start of the text is examined, so a long document costs little. A first visible
  // character of "{" labels the switch JSON, as for {"openapi": "3.2.0"}; a text such as openapi:
  // 3.2.0 is labelled as YAML.
  const isJson = /^\s*\{/.test(partOf(props.yamlValue, 0, 1000))

  // Builds the viewer for the document and for a proposal alike, so both look the same. The extras
  // in own are spread first, so the shared settings after them win. onActiveOperationChange tells
  // the caller about either viewer, while onOperationChange comes with own and so is set for the
  // document alone.
  const viewer = (scope: string, input: unknown, own?: DocumentProps) => (
    <ChunkErrorBoundary scope={scope} shows={input} loading={<DocumentPlaceholder />}>
      <LocalizedSpecleaf
        {...own}
        ref={props.previewRef}
        className="kr-preview-document"
        input={input}
        showTree={false}
        showCodeExamples={false}
        controlledTheme={theme}
        header={defaultViewerOptions}
        onActiveOperationChange={props.onOperationChange}
      />
    </ChunkErrorBoundary>
  )

  /** The button that added the first operation goes with the empty view. */
  const focusView = () =>
    changeAndFocus(
      () => {},
      () => pane.current?.querySelector<HTMLElement>('[role="radio"][aria-checked="true"]'),
    )

  // Called on every render, also while the text is on show, so it must stay free of side effects.
  function visualContent(): ReactNode {
    // The whole object is spread into PatchDiffPane, so the field names of AppliedDiff have to
    // match that component's props.
    if (diff) {
      return (
        <ChunkErrorBoundary scope="preview-diff" loading={<DiffPlaceholder banner />}>
          <PatchDiffPane {...diff} />
        </ChunkErrorBoundary>
      )
    }
    if (scenario) {
      return (
        <ChunkErrorBoundary scope="preview-scenario" loading={<DocumentPlaceholder />}>
          {scenario}
        </ChunkErrorBoundary>
      )
    }
    if (proposal) {
      return (
        <ProposalPreview proposal={proposal}>{viewer('preview-proposal-doc', proposal.spec)}</ProposalPreview>
      )
    }
    // previewSpec is used only here; the empty view below does not look at it.
    if (props.hasSelectedPath) {
      return viewer('preview-doc', props.previewSpec, {
        defaultOperationId: props.firstOperationId,
        onEditOperation: edit,
        editOperationLabel: t('protocolDocs.edit'),
        onOperationChange: lookAt,
        onOpenSource: openInText,
        onTestOperation: openInTest,
        onChangeOperation: operationEditor.edit,
        renderOperationStatus: scanReviewBadge,
      })
    }
    // Comes after the check for an operation, so a document already on show is not replaced by a
    // placeholder while it is read again.
    if (props.isLoading) return <DocumentPlaceholder />
    const toText = <Button onClick={props.onSwitchToYaml}>{t('preview.switchToYaml')}</Button>
    // A message that can't be dismissed is about the document's text, and with nothing to show it
    // fills the view and offers the source. One that can be dismissed already appears as a notice
    // under the header, so the usual empty view stays here.
    return errorMessage && !onDismissError ? (
      <EmptyState tone="danger" icon={<TriangleAlert />} title={errorMessage} action={toText} />
    ) : (
      <EmptyState icon={<Route />} title={t('preview.emptyTitle')} description={t('preview.emptyText')}>
        {props.documentId !== undefined && (
          <NewOperationButton documentId={props.documentId} onAdded={focusView} />
        )}
        {toText}
      </EmptyState>
    )
  }

  // Both editors stand outside the KeepAlive blocks, so hiding a view does not hide them. A
  // dismissible error shows in either view. One about the text shows as a notice only above
  // visible documentation, because the empty view carries it otherwise. The button for a new
  // operation needs a document with an operation, no error and nothing covering it; the empty view
  // has its own button.
  return (
    <section ref={pane} className="kr-preview-pane">
      {editor}
      {operationEditor.editor}
      <header>
        <SegmentedControl
          ariaLabel={t('preview.editorView')}
          value={viewMode}
          onValueChange={(mode) => onViewModeChange(mode as PreviewViewMode)}
          options={[
            { value: 'visual', label: t('preview.design'), icon: <Route /> },
            { value: 'yaml', label: isJson ? 'JSON' : t('preview.yaml'), icon: <FileCode2 /> },
          ]}
        />
        {!isVisual && (
          <span className="kr-preview-ghost" title={t('preview.ghostHelp')}>
            {t('preview.ghost')}
            <Switch size="xs" checked={yamlGhost} onChange={setYamlGhost} label={t('preview.ghostHelp')} />
          </span>
        )}
        {isVisual &&
          !diff &&
          !scenario &&
          !proposal &&
          props.documentId &&
          props.hasSelectedPath &&
          !errorMessage && (
            <NewOperationButton iconOnly documentId={props.documentId} onAdded={props.onNewOperation} />
          )}
        {isVisual && !diff && !scenario && !proposal && props.documentId && props.previewSpec !== null && (
          <>
            <DocumentSchemas documentId={props.documentId} />
            <DocumentServers iconOnly />
          </>
        )}
        {isVisual && !diff && !scenario && (proposal || props.hasSelectedPath) && <DocumentSettings />}
        {/* What covers the document has a way back to it at this very place. */}
        {onClosePreview && !(isVisual && (diff || scenario || proposal)) && (
          <IconButton icon={<X />} label={t('preview.closePreview')} onClick={onClosePreview} />
        )}
      </header>
      {errorMessage && onDismissError && (
        <Notice variant="danger" dismissible dismissLabel={t('common.dismiss')} onDismiss={onDismissError}>
          {errorMessage}
        </Notice>
      )}
      {errorMessage && !onDismissError && isVisual && props.hasSelectedPath && (
        <Notice
          variant="warning"
          action={{ label: t('preview.switchToYaml'), onClick: props.onSwitchToYaml }}
        >
          {errorMessage} {t('preview.lastReadable')}
        </Notice>
      )}
      {isVisual && !diff && !scenario && !proposal && props.hasSelectedPath && <ProblemsNotice />}
      <KeepAlive visible={isVisual}>{visualContent()}</KeepAlive>
      {/* Kept as well: with the editor its undo steps would go. */}
      <KeepAlive visible={!isVisual}>
        <ChunkErrorBoundary scope="preview-schema-editor" loading={<EditorPlaceholder />}>
          <OpenApiSchemaEditor
            {...props.source}
            documentId={props.documentId}
            className="kr-preview-source"
            value={props.yamlValue}
            onChange={props.onYamlChange}
            enableInlineSuggestions={yamlGhost}
            automaticSuggestions={yamlGhost}
          />
        </ChunkErrorBoundary>
      </KeepAlive>
    </section>
  )
}
