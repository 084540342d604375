import { type ComponentProps, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { DiffCodeEditor } from '../../editor/lazy-views'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { Modal } from '../../ui-kit/modal'
import { DiffPlaceholder } from '../../ui-kit/placeholders'
import { useDocumentStore } from '../use-document-store'
import type { DiskChange } from '../workspace-document'
import { useTypingPause } from './use-typing-pause'
import './file-sync-dialog.css'

const diffOptions: ComponentProps<typeof DiffCodeEditor>['options'] = {
  readOnly: true,
  originalEditable: false,
  minimap: { enabled: false },
  renderSideBySide: true,
  automaticLayout: true,
  fontSize: 13,
}

/** Nobody can choose between two texts that look the same. */
const revealFirstDiff: ComponentProps<typeof DiffCodeEditor>['onMount'] = (instance) => {
  instance.revealFirstDiff()
}

const keepOpen = () => {}

function messageOf({ missing, value }: DiskChange) {
  if (missing) return 'dialogs.fileSync.missingMessage'
  // Another program may have written it in an encoding of its own.
  return value === null ? 'import.fail.open' : 'dialogs.fileSync.compareMessage'
}

/** Another program changed a document with unsaved edits: the user has to say which of the two texts stays. */
export function FileSyncDialog() {
  const { t } = useTranslation()
  const conflict = useDocumentStore((state) => state.conflicts[0])
  const own = useDocumentStore(
    ({ documents }) => (conflict && documents.find(({ id }) => id === conflict.id)?.value) ?? '',
  )
  const { resolve, relocate } = useDocumentStore.getState()
  const message = useRef<HTMLParagraphElement>(null)
  const isOpen = useTypingPause(conflict !== undefined)
  return (
    <Modal
      open={isOpen}
      onClose={keepOpen}
      title={t('dialogs.fileSync.title')}
      description={<span title={conflict?.path}>{conflict?.path}</span>}
      size="xl"
      scroll={false}
      hideClose
      closeOnEscape={false}
      closeOnInteractOutside={false}
      // It may come up while the user types: no key must press a button unseen.
      initialFocusEl={() => message.current}
      footer={
        <>
          {conflict?.missing && (
            <Button onClick={() => void relocate(conflict.id)}>{t('workspace.whereIsIt')}</Button>
          )}
          <Button onClick={() => resolve(conflict!.id, false)}>{t('dialogs.fileSync.keepEdits')}</Button>
          <Button
            variant="primary"
            disabled={conflict?.value === null}
            onClick={() => resolve(conflict!.id, true)}
          >
            {t('dialogs.fileSync.loadDisk')}
          </Button>
        </>
      }
    >
      {conflict && (
        <>
          <p ref={message} tabIndex={-1} className="kr-file-sync-message">
            {t(messageOf(conflict))}
          </p>
          <div className="kr-file-sync-diff">
            <ChunkErrorBoundary scope="file-sync-diff" loading={<DiffPlaceholder />}>
              <DiffCodeEditor
                key={conflict.id}
                height="100%"
                original={own}
                modified={conflict.value ?? ''}
                language="yaml"
                options={diffOptions}
                onMount={revealFirstDiff}
              />
            </ChunkErrorBoundary>
          </div>
        </>
      )}
    </Modal>
  )
}
