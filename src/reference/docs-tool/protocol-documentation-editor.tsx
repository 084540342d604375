/*
 * Edits a draft of one operation in a dialog and hands it over as a whole when the form is
 * submitted. The text fields, the connection fields, the message choice and the schema tree all
 * read from the same draft and write a changed copy back to it. The chosen message and side decide
 * which schema the tree shows. The draft is held by `useKeptForm`, so it outlasts a dismissed
 * dialog, until Cancel or a successful save forgets it.
 */
import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { RefusedTexts } from '../../documents/records/refused-texts'
import { useKeptForm } from '../../documents/records/use-kept-form'
import type { Operation } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { HandInButton } from '../../platform/hand-in-button'
import { SchemaTreeField } from '../../schema-designer/schema-tree-field'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import {
  type ContractSide,
  contractOf,
  contractSchema,
  messagesOf,
  withContractSchema,
} from '../model/contract-schemas'
import { MessageChoice } from './message-choice'
import { ProtocolConnectionFields } from './protocol-connection-fields'
import './protocol-documentation-editor.css'

interface ProtocolDocumentationEditorProps {
  operation: Operation
  /** Tells it from others of the document. */
  name: string
  /** When it fails, the editor stays and shows why. */
  onSave: (updated: Operation) => Promise<void>
  /**
   * Called after a successful save, on Cancel and when the dialog is dismissed, but not by a
   * dismissal during a save.
   */
  onClose: () => void
}

/** Edits the documentation of one operation that is not plain HTTP: what it is, and the fields of its messages. */
export default function ProtocolDocumentationEditor({
  operation,
  name: operationName,
  onSave,
  onClose,
}: ProtocolDocumentationEditorProps) {
  const { t } = useTranslation()
  const document = useActiveSpec((spec) => spec.document)
  const documentId = useActiveSpec((spec) => spec.documentId) ?? ''
  // Ties the save button to the form: it stands in the dialog's footer, outside the form element,
  // and submits through this id.
  const form = useId()
  // The key joins document and operation name, so drafts of different operations don't mix.
  const kept = useKeptForm(documentId, `documentation ${operationName}`, operation)
  const { value: draft, change: setDraft } = kept
  // Starts at the first message where there is one, otherwise at the operation itself.
  const [message, setMessage] = useState(() => (messagesOf(operation).length > 0 ? 0 : undefined))
  const [side, setSide] = useState<ContractSide>('requestSchema')
  // Names the schema in view, such as `0:requestSchema` or `operation:responseSchema`. As the
  // tree's key it makes React build a new tree for each choice, so no inner state carries over
  // from one schema to another; it also keeps their refused texts apart.
  const shown = `${message ?? 'operation'}:${side}`
  const [isSaving, setIsSaving] = useState(false)
  const [error, setError] = useState('')
  // Read from the draft; it decides whether connection fields, the message choice or neither are
  // shown.
  const protocol = operationProtocol(draft)
  const sides = [
    { value: 'requestSchema', label: t('protocolDocs.request') },
    { value: 'responseSchema', label: t('protocolDocs.response') },
  ]

  // Clearing a summary that `operation` already had leaves `summary: ''` in the draft; clearing
  // one that was only typed here removes the key, so the draft has no needless difference from the
  // operation.
  function changeText(name: 'summary' | 'description', text: string) {
    const { [name]: _, ...rest } = draft
    // An emptied text that was never there leaves no trace.
    setDraft(text || name in operation ? { ...draft, [name]: text } : rest)
  }

  // Drops the kept draft before closing. Dismissing the dialog calls `onClose` alone, which is why
  // the draft survives that way.
  function end() {
    kept.forget()
    onClose()
  }

  async function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    setIsSaving(true)
    setError('')
    try {
      await onSave(draft)
      // Leaves before the reset below: after a success the editor is closed, and the draft is
      // forgotten only once `onSave` has resolved.
      return end()
    } catch (reason) {
      // The general text steps in for a reason that is no `Error` or has an empty message.
      setError((reason instanceof Error && reason.message) || t('protocolDocs.saveFailed'))
    }
    // Reached only after a failure; it unlocks the fields so the draft can be corrected and saved
    // again.
    setIsSaving(false)
  }

  return (
    <Modal
      open
      size="lg"
      // Escape is pressed by mistake, too: what was typed comes back when it is opened again.
      onClose={() => !isSaving && onClose()}
      title={t('protocolDocs.edit')}
      description={t('protocolDocs.hint')}
      closeOnInteractOutside={false}
      bodyClassName="kr-protocol-docs"
      footer={
        <>
          <Button variant="ghost" disabled={isSaving} onClick={end}>
            {t('common.cancel')}
          </Button>
          <HandInButton variant="primary" type="submit" form={form} loading={isSaving}>
            {t('common.save')}
          </HandInButton>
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
        <RefusedTexts documentId={documentId} of={`${operationName} ${shown}`}>
          <SchemaTreeField
            key={shown}
            schema={contractSchema(document ?? {}, draft, side, message)}
            document={document}
            readOnly={isSaving}
            showType
            showRequired
            showDescription
            onChange={(schema) => setDraft(withContractSchema(document ?? {}, draft, side, schema, message))}
          />
        </RefusedTexts>
      </section>
      {error && <Notice variant="danger">{error}</Notice>}
    </Modal>
  )
}
