/*
 * Lets the user pick what the surrounding editor describes: the operation as a whole or one of its
 * messages, by index. Both the operation and the choice belong to the caller; each change goes out
 * as a new operation through `onChange`, and comes back in as a prop. Name and description can be
 * edited only while a message is chosen.
 */
import { useTranslation } from 'react-i18next'
import { newId } from '../../base/id'
import { listOf, textOf } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Select } from '../../ui-kit/select'
import { TextInput } from '../../ui-kit/text-input'
import { contractOf, messagesOf, withContract, withMessage } from '../model/contract-schemas'

const mostMessages = 100

interface MessageChoiceProps {
  operation: Operation
  onChange: (operation: Operation) => void
  disabled: boolean
  /**
   * Index into the operation's messages; `undefined` stands for the operation itself, so 0 must
   * not be treated as no choice.
   */
  message: number | undefined
  onMessageChange: (message: number | undefined) => void
}

/** Which of the operation's messages is described, or the operation itself. */
export function MessageChoice({
  operation,
  onChange,
  disabled,
  message,
  onMessageChange,
}: MessageChoiceProps) {
  const { t } = useTranslation()
  const messages = messagesOf(operation)
  // Also `undefined` when the index points past the list, which hides the two text fields.
  const chosen = message === undefined ? undefined : messages[message]

  // `messages` is still the list from before the addition, so its length is the index of the new
  // entry: with two messages, the third is named with n = 3 and chosen as index 2.
  function add() {
    const name = t('debug.msg.defaultName', { n: messages.length + 1 })
    const added = { id: newId(), name, type: 'json', body: '{}' }
    onChange(withContract(operation, { messages: [...listOf(contractOf(operation).messages), added] }))
    onMessageChange(messages.length)
  }
  // `message!` holds because the fields are drawn only when `chosen` was found.
  const field = (name: 'name' | 'description', label: string) => (
    <TextInput
      size="xs"
      aria-label={label}
      placeholder={label}
      disabled={disabled}
      value={textOf(chosen?.[name])}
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
            label: textOf(name) || t('debug.msg.defaultName', { n: index + 1 }),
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
