import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '../../base/id'
import type { Operation } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { SchemaTreeField } from '../../schema-designer/schema-tree-field'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { Select } from '../../ui-kit/select'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import {
  type ContractSide,
  contractOf,
  contractSchema,
  messagesOf,
  withContract,
  withContractSchema,
  withMessage,
} from '../model/contract-schemas'
import { ProtocolConnectionFields } from './protocol-connection-fields'
import './protocol-documentation-editor.css'

export interface ProtocolDocumentationEditorProps {
  operation: Operation
  /** False: it was not saved. A failure's message is shown; in both cases the editor stays. */
  onSave: (updated: Operation) => Promise<unknown>
  onClose: () => void
}

/** Edits the documentation of one operation that is not plain HTTP: what it is, and the fields of its messages. */
export default function ProtocolDocumentationEditor({
  operation,
  onSave,
  onClose,
}: ProtocolDocumentationEditorProps) {
  const { t } = useTranslation()
  const form = useId()
  const [draft, setDraft] = useState(operation)
  const [message, setMessage] = useState(() => (messagesOf(operation).length > 0 ? 0 : undefined))
  const [side, setSide] = useState<ContractSide>('requestSchema')
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  const protocol = operationProtocol(draft)
  const sides = [
    { value: 'requestSchema', label: t('protocolDocs.request') },
    { value: 'responseSchema', label: t('protocolDocs.response') },
  ]

  function changeText(name: 'summary' | 'description', text: string) {
    const { [name]: _, ...rest } = draft
    // An emptied text that was never there leaves no trace.
    setDraft(text || name in operation ? { ...draft, [name]: text } : rest)
  }

  async function save(event: FormEvent) {
    event.preventDefault()
    setIsSaving(true)
    setError('')
    try {
      if ((await onSave(draft)) !== false) return onClose()
      setError(t('protocolDocs.saveFailed'))
    } catch (reason) {
      setError((reason instanceof Error && reason.message) || t('protocolDocs.saveFailed'))
    }
    setIsSaving(false)
  }

  return (
    <Modal
      open
      size="lg"
      onClose={() => !isSaving && onClose()}
      title={t('protocolDocs.edit')}
      description={t('protocolDocs.hint')}
      closeOnInteractOutside={false}
      bodyClassName="kr-protocol-docs"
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
      <form id={form} onSubmit={(event) => void save(event)}>
        <label>
          {t('protocolDocs.summary')}
          <TextInput
            value={draft.summary ?? ''}
            onChange={({ target }) => changeText('summary', target.value)}
          />
        </label>
        <label>
          {t('protocolDocs.description')}
          <TextArea
            rows={2}
            value={draft.description ?? ''}
            onChange={({ target }) => changeText('description', target.value)}
          />
        </label>
      </form>
      {/* Outside the form: there, Enter saves. */}
      {protocol === 'a2a' && (
        <ProtocolConnectionFields
          config={contractOf(draft)}
          onChange={(config) => setDraft({ ...draft, 'x-a2a': config })}
          readOnly={isSaving}
        />
      )}
      {(protocol === 'websocket' || protocol === 'grpc') && (
        <MessageChoice
          operation={draft}
          onChange={setDraft}
          disabled={isSaving}
          message={message}
          onMessageChange={setMessage}
        />
      )}
      <SegmentedControl
        value={side}
        disabled={isSaving}
        onValueChange={(value) => setSide(value as ContractSide)}
        options={sides}
      />
      <section aria-label={sides.find(({ value }) => value === side)?.label}>
        <SchemaTreeField
          key={`${message ?? 'operation'}:${side}`}
          schema={contractSchema(draft, side, message)}
          readOnly={isSaving}
          showType
          showRequired
          showDescription
          onChange={(schema) => setDraft(withContractSchema(draft, side, schema, message))}
        />
      </section>
      {error && <Notice variant="danger">{error}</Notice>}
    </Modal>
  )
}

const mostMessages = 100

interface MessageChoiceProps {
  operation: Operation
  onChange: (operation: Operation) => void
  disabled: boolean
  message: number | undefined
  onMessageChange: (message: number | undefined) => void
}

/** Which of the operation's messages is described, or the operation itself. */
function MessageChoice({ operation, onChange, disabled, message, onMessageChange }: MessageChoiceProps) {
  const { t } = useTranslation()
  const messages = messagesOf(operation)
  const chosen = message === undefined ? undefined : messages[message]

  function add() {
    const name = t('debug.msg.defaultName', { n: messages.length + 1 })
    const added = { id: newId(), name, type: 'json', body: '{}' }
    onChange(withContract(operation, { messages: [...messages, added] }))
    onMessageChange(messages.length)
  }
  const field = (name: 'name' | 'description', label: string) => (
    <TextInput
      size="xs"
      aria-label={label}
      placeholder={label}
      disabled={disabled}
      value={String(chosen?.[name] ?? '')}
      onChange={({ target }) => onChange(withMessage(operation, message!, { [name]: target.value }))}
    />
  )
  return (
    <div className="kr-protocol-messages">
      <Select
        size="xs"
        ariaLabel={t('debug.msg.groupsAria')}
        disabled={disabled}
        value={String(message ?? 'operation')}
        onValueChange={(value) => onMessageChange(value === 'operation' ? undefined : Number(value))}
        options={[
          { value: 'operation', label: t('protocolDocs.operation') },
          ...messages.map(({ name }, index) => ({
            value: String(index),
            label: String(name || t('debug.msg.defaultName', { n: index + 1 })),
          })),
        ]}
      />
      <Button size="xs" disabled={disabled || messages.length >= mostMessages} onClick={add}>
        {t('debug.msg.addMessage')}
      </Button>
      {chosen && (
        <>
          {field('name', t('debug.msg.nameAria'))}
          {field('description', t('protocolDocs.description'))}
        </>
      )}
    </div>
  )
}
