/*
 * Gathers the actions of an open request in a dropdown menu and holds the dialogs that some of
 * them need. Each render builds two lists from the target, the protocol and the session, and joins
 * them; the menu knows an entry by its position there. Choosing one calls its run, which either
 * acts at once or names a dialog in shown. As that one state serves all three dialogs, two can't
 * be open together.
 */
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { textOf } from '../../base/record'
import { openInText } from '../../documents/active-document/current-operation'
import { NameDialog } from '../../platform/name-dialog'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { copyText } from '../../ui-kit/copy-text'
import { DropdownMenu, type DropdownMenuItem } from '../../ui-kit/dropdown-menu'
import { IconButton } from '../../ui-kit/icon-button'
import {
  BookOpenText,
  ClipboardCopy,
  CodeXml,
  Copy,
  Ellipsis,
  FileCode2,
  FileDown,
  Pencil,
  Undo2,
} from '../../ui-kit/icons'
import { ClientCodeDialog } from '../client-code/client-code-dialog'
import { copyForLlm } from '../client-code/copy-for-llm'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { useDraftTrackerVersion } from '../session/draft-tracker'
import type { ShellInfo } from './shell-info'

/**
 * The value is left out because it is given later, from the position in the joined list.
 */
interface Action extends Omit<DropdownMenuItem, 'value'> {
  run: () => void
}

interface RequestMenuProps {
  session: DebugSession
  shell: ShellInfo
}

/** What an open request is, and what else can be made of it. Its name stands on its tab. */
export const RequestMenu = memo(function RequestMenu({ session, shell }: RequestMenuProps) {
  const { t } = useTranslation()
  const { store, protocol, parsed } = session
  const summary = useDebugSessionStore(store, (state) => state.summary)
  const [shown, setShown] = useState<'name' | 'code' | 'return'>()
  const close = () => setShown(undefined)
  // Whether there is a way back.
  useDraftTrackerVersion()

  const operationId = textOf(parsed.op.operationId)
  // Undefined for a quick request, which is how the two kinds are told apart from here on.
  const place = 'path' in shell.target ? shell.target : undefined
  // Falls back from the operation id to the scratch id, then to an empty text, which leaves out
  // the entry for copying it.
  const id = operationId || ('scratchId' in shell.target ? shell.target.scratchId : '')
  const kind = place ? 'specRequest' : 'quickRequest'
  const hasCode = protocol === 'http' || protocol === 'sse' || protocol === 'graphql'

  const addToSpec = () => {
    // Pending edits are written before the shell takes the request over into the specification.
    session.flushDraft()
    shell.onAddToSpec()
  }
  // What changes the request or its documentation comes first in the menu; what is taken from it,
  // and the way back, follows in the second list.
  const edited: Action[] = [
    {
      label: t(place ? 'debug.updateSpec' : 'addToSpec.specButton'),
      icon: <FileDown />,
      run: addToSpec,
    },
  ]
  // An operation gets its name in the document.
  if (!place) edited.push({ label: t('folderDialog.rename'), icon: <Pencil />, run: () => setShown('name') })
  if (shell.onEditDocumentation) {
    const run = shell.onEditDocumentation
    edited.push({ label: t('protocolDocs.edit'), icon: <BookOpenText />, run })
  }
  // Needs a path and method to jump to in the text, which a quick request doesn't have.
  if (place && protocol === 'http') {
    edited.push({ label: t('preview.switchToYaml'), icon: <FileCode2 />, run: () => openInText(place) })
  }
  const taken: Action[] = [
    {
      label: t('debug.copyLlm'),
      icon: <ClipboardCopy />,
      run: () => void copyForLlm(session, shell.target, t),
    },
  ]
  if (hasCode) taken.push({ label: t('debug.clientCode'), icon: <CodeXml />, run: () => setShown('code') })
  if (id) {
    taken.push({ label: t('debug.copyRequestId', { id }), icon: <Copy />, run: () => void copyText(id) })
  }
  // Asked during the render, so it is only as fresh as the last one. The component is memoized on
  // session and shell, neither of which needs to change when a draft does; the tracker hook above
  // brings the render.
  if (session.isOwn()) {
    const label = t('debug.returnToDocument')
    taken.push({ label, icon: <Undo2 />, danger: true, run: () => setShown('return') })
  }
  // Items and onSelect must use this same array, as the index is the value. For an HTTP operation
  // with an id, no documentation to edit and no way back, the order is update, YAML, copy for LLM,
  // client code, copy id: the menu answers "3", and actions[3] opens the client code.
  const actions = [...edited, ...taken]

  return (
    <>
      <DropdownMenu
        placement="bottom-end"
        heading={<span title={t(`debug.${kind}Hint`)}>{t(`debug.${kind}Kind`)}</span>}
        trigger={<IconButton size="sm" icon={<Ellipsis />} label={t('common.tree.moreActions')} />}
        items={actions.map(({ run, ...item }, place) => ({ ...item, value: String(place) }))}
        onSelect={(chosen) => actions[Number(chosen)]?.run()}
      />
      <NameDialog
        open={shown === 'name'}
        title={t('debug.operationName')}
        label={t('debug.operationName')}
        initialName={summary}
        onCancel={close}
        onSubmit={(name) => {
          // Comes before the flush, so that the draft holds the new name. Operations don't get
          // here, as their menu has no entry for renaming.
          store.setState({ summary: name })
          session.flushDraft()
          close()
        }}
      />
      {shown === 'code' && <ClientCodeDialog session={session} onClose={close} />}
      <ConfirmActionDialog
        open={shown === 'return'}
        title={t('debug.returnToDocument')}
        description={t('debug.returnToDocumentHint')}
        confirmLabel={t('debug.returnToDocument')}
        onConfirm={() => {
          // The dialog closes after this call, so if it throws, the question stays open.
          session.returnToDocument()
          close()
        }}
        onClose={close}
      />
    </>
  )
})
