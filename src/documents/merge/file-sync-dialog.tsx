/*
 * Shows the first conflict of the document store in a dialog that only an answer can dismiss. The
 * path, the message and the two compared texts all come from that conflict, and the own text from
 * the document with the same id. Each button hands the conflict's id to a store action; once the
 * store drops that entry, the next conflict takes its place, and with none left the dialog closes.
 */
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { useDocumentStore } from '../use-document-store'
import type { Conflict } from '../workspace-document'
import { ComparedTexts } from './compared-texts'
import { useTypingPause } from './use-typing-pause'

/**
 * Closing without an answer would leave the conflict undecided, so a request to close does
 * nothing.
 */
const keepOpen = () => {}

/**
 * The order matters: a missing file has a null value too, and would otherwise be reported as one
 * that can't be opened.
 */
function messageOf({ missing, value, merged }: Conflict) {
  if (missing) return 'dialogs.fileSync.missingMessage'
  // Another program may have written it in an encoding of its own.
  if (value === null) return 'import.fail.open'
  return merged ? 'dialogs.fileSync.clashMessage' : 'dialogs.fileSync.compareMessage'
}

/** Another program changed a document with unsaved edits: the user has to say which of the two texts stays. */
export function FileSyncDialog() {
  const { t } = useTranslation()
  const conflict = useDocumentStore((state) => state.conflicts[0])
  // Falls back to an empty text when there is no conflict or its document is not in the list.
  const own = useDocumentStore(
    ({ documents }) => (conflict && documents.find(({ id }) => id === conflict.id)?.value) ?? '',
  )
  const { resolve, relocate } = useDocumentStore.getState()
  const message = useRef<HTMLParagraphElement>(null)
  // The dialog waits for a pause only when conflicts begin; while one follows another this stays
  // true, so the next shows at once.
  const isOpen = useTypingPause(conflict !== undefined)
  return (
    <Modal
      open={isOpen}
      onClose={keepOpen}
      title={t('dialogs.fileSync.title')}
      description={
        <bdi dir="ltr" title={conflict?.path}>
          {conflict?.path}
        </bdi>
      }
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
          <p ref={message} tabIndex={-1} className="kr-compared-texts-message">
            {t(messageOf(conflict))}
          </p>
          <ComparedTexts
            key={`${conflict.id} ${conflict.hash}`}
            original={conflict.merged?.own ?? own}
            modified={conflict.merged?.disk ?? conflict.value ?? ''}
          />
        </>
      )}
    </Modal>
  )
}
