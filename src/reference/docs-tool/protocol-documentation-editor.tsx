import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import type { Operation } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import './protocol-documentation-editor.css'

export interface ProtocolDocumentationEditorProps {
  operation: Operation
  /** False: it was not saved. A failure's message is shown; in both cases the editor stays. */
  onSave: (updated: Operation) => Promise<unknown>
  onClose: () => void
}

/** Edits the documentation of one operation that is not plain HTTP. Its fields come with the schema designer. */
export default function ProtocolDocumentationEditor({
  operation,
  onSave,
  onClose,
}: ProtocolDocumentationEditorProps) {
  const { t } = useTranslation()
  const form = useId()
  const [texts, setTexts] = useState({
    summary: operation.summary ?? '',
    description: operation.description ?? '',
  })
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')

  async function save(event: FormEvent) {
    event.preventDefault()
    setIsSaving(true)
    setError('')
    const changed = Object.entries(texts).filter(([name, text]) => text !== (operation[name] ?? ''))
    try {
      if ((await onSave({ ...operation, ...Object.fromEntries(changed) })) !== false) return onClose()
      setError(t('protocolDocs.saveFailed'))
    } catch (reason) {
      setError(errorText(reason))
    }
    setIsSaving(false)
  }
  return (
    <Modal
      open
      onClose={() => !isSaving && onClose()}
      title={t('protocolDocs.edit')}
      description={t('workspace.standIn.protocolDocs')}
      closeOnInteractOutside={false}
      footer={
        <>
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="primary" type="submit" form={form} loading={isSaving}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form id={form} className="kr-protocol-docs" onSubmit={(event) => void save(event)}>
        <label>
          {t('protocolDocs.summary')}
          <TextInput
            value={texts.summary}
            onChange={({ target }) => setTexts({ ...texts, summary: target.value })}
          />
        </label>
        <label>
          {t('protocolDocs.description')}
          <TextArea
            rows={6}
            value={texts.description}
            onChange={({ target }) => setTexts({ ...texts, description: target.value })}
          />
        </label>
        {error && <Notice variant="danger">{error}</Notice>}
      </form>
    </Modal>
  )
}
