import { type FormEvent, type KeyboardEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { focusByKey } from '../../ui-kit/focus-by-key'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, X } from '../../ui-kit/icons'
import { ScrollStrip } from '../../ui-kit/scroll-strip'
import { TextInput } from '../../ui-kit/text-input'
import { useReorder } from '../use-reorder'

interface MessageListProps {
  compact: boolean
  isAdding: boolean
  canAdd: boolean
  readOnly: boolean
  count: number
  activeKey: string
  onAdding: (isAdding: boolean) => void
  onAdd: (name: string) => void
  onMove: (from: number, to: number) => void
  rows: (markOf: ReturnType<typeof useReorder>['markOf']) => ReactNode
}

/** The rows of all messages, or the form that adds one. */
export function MessageList(props: MessageListProps) {
  const { compact, isAdding, canAdd, readOnly, count, activeKey, onAdding, onAdd, onMove, rows } = props
  const { t } = useTranslation()
  const { handlers, markOf } = useReorder({ count, onMove, disabled: readOnly, horizontal: compact })
  const toggle = {
    disabled: !canAdd,
    'aria-expanded': isAdding,
    onClick: () => onAdding(!isAdding),
  }
  const label = t(isAdding ? 'common.cancel' : 'debug.msg.addMessage')
  const icon = isAdding ? <X /> : <Plus />
  const list = {
    role: 'group',
    'aria-label': t('request.message.list'),
    ...handlers,
    onKeyDown(event: KeyboardEvent<HTMLElement>) {
      handlers.onKeyDown(event)
      focusByKey(event, '[aria-pressed]:enabled')?.click()
    },
  } as const
  return (
    <>
      {isAdding ? (
        <AddForm
          proposed={t('debug.msg.defaultName', { n: count + 1 })}
          onAdd={onAdd}
          onCancel={() => onAdding(false)}
        />
      ) : compact ? (
        <ScrollStrip
          role="group"
          label={t('request.message.list')}
          activeKey={`${activeKey} ${count}`}
          {...handlers}
        >
          {rows(markOf)}
        </ScrollStrip>
      ) : (
        <div {...list} className="kr-message-list">
          {rows(markOf)}
        </div>
      )}
      {compact ? (
        <IconButton {...toggle} icon={icon} label={label} />
      ) : (
        <Button {...toggle} size="xs" variant="ghost" className="kr-message-add" leadingIcon={icon}>
          {label}
        </Button>
      )}
    </>
  )
}

interface AddFormProps {
  proposed: string
  onAdd: (name: string) => void
  onCancel: () => void
}

function AddForm({ proposed, onAdd, onCancel }: AddFormProps) {
  const { t } = useTranslation()
  const [name, setName] = useState(proposed)
  function submit(event: FormEvent) {
    event.preventDefault()
    if (name.trim()) onAdd(name.trim())
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onCancel()
  }
  return (
    <Form name="message" className="kr-message-form" onSubmit={submit} onKeyDown={onKeyDown}>
      <TextInput
        autoFocus
        required
        size="xs"
        maxLength={120}
        aria-label={t('debug.msg.addMessage')}
        value={name}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setName(event.target.value)}
      />
      <HandInButton type="submit" size="xs" variant="primary" disabled={!name.trim()}>
        {t('request.message.add')}
      </HandInButton>
    </Form>
  )
}
