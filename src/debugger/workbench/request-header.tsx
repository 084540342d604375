/*
 * Shows the head of an open request: a name that can be edited, its kind, its id and a toolbar.
 * Whether the target has a path or a scratch id decides the wording and some of the actions. A new
 * name goes into the store of the session and is then flushed as a draft. The dialogs for client
 * code and for the return to the document are each opened by a state held here.
 */
import { BookOpenText, Check, CodeXml, Copy, FileCode2, FileDown, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { textOf } from '../../base/record'
import { openInText } from '../../documents/active-document/current-operation'
import { Button } from '../../ui-kit/button'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { EditableTitle } from '../../ui-kit/editable-title'
import { IconButton } from '../../ui-kit/icon-button'
import { Toolbar } from '../../ui-kit/toolbar'
import { useCopy } from '../../ui-kit/use-copy'
import { ClientCodeDialog } from '../client-code/client-code-dialog'
import { CopyForLlm } from '../client-code/copy-for-llm'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { useDraftTrackerVersion } from '../session/draft-tracker'
import './request-header.css'
import type { ShellInfo } from './shell-info'

/** What an open request is, and what else can be made of it. */
export function RequestHeader({ session, shell }: { session: DebugSession; shell: ShellInfo }) {
  const { t } = useTranslation()
  const { store, protocol, parsed } = session
  const summary = useDebugSessionStore(store, (state) => state.summary)
  const operationId = textOf(parsed.op.operationId)
  // The first that isn't empty wins: the name in the session, the summary in the document, the
  // operation id, then a fixed text. So the heading is not left blank by an empty summary.
  const title = summary || textOf(parsed.op.summary) || operationId || t('debug.untitledRequest')
  // The kind of target is told by the key it has: scratchId for a quick request, path for an
  // operation of the document.
  const scratchId = 'scratchId' in shell.target ? shell.target.scratchId : undefined
  const place = 'path' in shell.target ? shell.target : undefined
  // An operation without an operationId has no id here, and then RequestId is left out.
  const id = operationId || scratchId
  // The stem of two translation keys: quickRequest gives debug.quickRequestHint and
  // debug.quickRequestKind. A new kind needs both.
  const kind = scratchId ? 'quickRequest' : 'specRequest'
  const [showsCode, setShowsCode] = useState(false)
  const hasCode = protocol === 'http' || protocol === 'sse' || protocol === 'graphql'

  return (
    <header className="kr-request-header">
      <h2 title={title}>
        <EditableTitle
          label={t('debug.operationName')}
          value={title}
          onChange={(name) => {
            // The name has to be in the store before the flush, or the draft would be written
            // without it.
            store.setState({ summary: name })
            session.flushDraft()
          }}
        />
      </h2>
      <span className="kr-request-kind" title={t(`debug.${kind}Hint`)}>
        {t(`debug.${kind}Kind`)}
      </span>
      {/* Nobody reads the id of a quick request, but it can be copied, too. */}
      {id && <RequestId id={id} isShown={id === operationId && id !== title} />}
      <Toolbar className="kr-request-actions" aria-label={t('apiNavigator.endpointActionsAria')}>
        {shell.onEditDocumentation && (
          <IconButton
            icon={<BookOpenText />}
            label={t('protocolDocs.edit')}
            onClick={shell.onEditDocumentation}
          />
        )}
        {place && protocol === 'http' && (
          <IconButton
            icon={<FileCode2 />}
            label={t('preview.switchToYaml')}
            onClick={() => openInText(place)}
          />
        )}
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<FileDown />}
          onClick={() => {
            // Flushed first, so that no edit is still pending when the shell takes the request
            // over into the specification.
            session.flushDraft()
            shell.onAddToSpec()
          }}
        >
          {t(scratchId ? 'addToSpec.specButton' : 'debug.updateSpec')}
        </Button>
        <ReturnToDocument session={session} />
        <CopyForLlm session={session} target={shell.target} />
        {hasCode && (
          <IconButton icon={<CodeXml />} label={t('debug.clientCode')} onClick={() => setShowsCode(true)} />
        )}
      </Toolbar>
      {showsCode && <ClientCodeDialog session={session} onClose={() => setShowsCode(false)} />}
    </header>
  )
}

/** The way back for whoever has tried too much. */
function ReturnToDocument({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  const [isAsking, setIsAsking] = useState(false)
  // Called just to render again when the drafts change: isOwn is a plain call on the session, and
  // React has no way to notice a new answer from it.
  useDraftTrackerVersion()
  // While the question is open this stays mounted even if isOwn turns false, or the dialog would
  // vanish in the middle of it.
  if (!isAsking && !session.isOwn()) return null
  return (
    <>
      <IconButton icon={<Undo2 />} label={t('debug.returnToDocument')} onClick={() => setIsAsking(true)} />
      <ConfirmActionDialog
        open={isAsking}
        title={t('debug.returnToDocument')}
        description={t('debug.returnToDocumentHint')}
        confirmLabel={t('debug.returnToDocument')}
        onConfirm={() => {
          // Once isAsking is false again, isOwn alone decides whether the button remains.
          session.returnToDocument()
          setIsAsking(false)
        }}
        onClose={() => setIsAsking(false)}
      />
    </>
  )
}

/**
 * Copies the id in any case, but writes it out only when told to. The header asks for that with an
 * operation id that isn't the title already: getPets under the title "List pets" reads #getPets,
 * while without a summary getPets is the title and just the icon is left. The id of a quick
 * request stays in the tooltip.
 */
function RequestId({ id, isShown }: { id: string; isShown: boolean }) {
  const { t } = useTranslation()
  const { outcome, copy } = useCopy(1600)
  return (
    <button
      type="button"
      className="kr-request-id"
      title={id}
      aria-label={t('debug.copyRequestId', { id })}
      onClick={() => void copy(id)}
    >
      {isShown && <code>#{id}</code>}
      {outcome === 'copied' ? <Check /> : <Copy />}
    </button>
  )
}
