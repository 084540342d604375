/*
 * Asks for the name of a new folder, or for another name for the request's target. The typed text
 * is trimmed and checked on each render, and the result drives the warning, the button and the
 * submit handler alike. The dialog only reports the name through onConfirm; making or renaming the
 * folder, and closing the dialog, are up to its owner.
 */
import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'

export interface FolderRequest {
  /** The folder to rename; without it a new one is made. */
  target?: string
  /**
   * Null at the root. The name also goes into the title.
   */
  parent: string | null
  /** Names of the folders beside it. */
  existing: string[]
}

interface FolderNameModalProps {
  request: FolderRequest
  onConfirm: (name: string) => void
  onClose: () => void
}

/** Asks for the name of a folder. Mount it anew for each request. */
export function FolderNameModal({ request, onConfirm, onClose }: FolderNameModalProps) {
  const { t } = useTranslation()
  const { target, parent, existing } = request
  // The initial value is read on mounting only, so a dialog that stayed mounted would keep the
  // text of the previous request.
  const [text, setText] = useState(target ?? '')
  const name = text.trim()
  // When pets is renamed beside admin, "pets" passes as its own name, and " admin " is a duplicate
  // once trimmed. Capitals count: "Admin" would pass.
  const problem = !name ? 'required' : name !== target && existing.includes(name) ? 'duplicate' : undefined
  // Holds back the warning until the first edit, so a new dialog does not open with a complaint
  // about its empty field. The button is disabled from the start all the same.
  const [isTouched, setIsTouched] = useState(false)
  const field = useId()
  // Ties the button in the footer, which stands outside the form, to the form.
  const form = useId()
  const confirm = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself. The check is repeated below so that the
    // rule does not hang on the disabled button alone.
    event.preventDefault()
    if (!problem) onConfirm(name)
  }

  // Completes a translation key: no target and parent "pets" give folderDialog.titleCreateSub.
  const title = target === undefined ? (parent ? 'titleCreateSub' : 'titleCreate') : 'titleRename'
  return (
    <Modal
      open
      onClose={onClose}
      size="sm"
      title={t(`folderDialog.${title}`, { folder: parent })}
      description={t(`folderDialog.description${target === undefined ? 'Create' : 'Rename'}`)}
      footer={
        <>
          <Button onClick={onClose}>{t('folderDialog.cancel')}</Button>
          <HandInButton type="submit" form={form} variant="primary" disabled={problem !== undefined}>
            {t(target === undefined ? 'folderDialog.create' : 'folderDialog.rename')}
          </HandInButton>
        </>
      }
    >
      <Form id={form} name={`folder in ${parent ?? ''}`} className="kr-folder-name" onSubmit={confirm}>
        <label htmlFor={field}>{t('folderDialog.nameLabel')}</label>
        <TextInput
          id={field}
          value={text}
          placeholder={t('folderDialog.namePlaceholder')}
          aria-invalid={isTouched && problem !== undefined}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => {
            setText(event.target.value)
            setIsTouched(true)
          }}
        />
      </Form>
      {isTouched && problem && <Notice variant="warning">{t(`folderDialog.${problem}`)}</Notice>}
    </Modal>
  )
}
