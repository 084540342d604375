import { type FormEvent, type KeyboardEvent, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, X } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { readMediaType } from './body-formats'

interface AddFormatProps {
  compact: boolean
  disabled: boolean
  onAdd: (type: string) => void
  /** The formats there are; they give way to the form where there is one line for both. */
  children: ReactNode
}

export function AddFormat({ compact, disabled, onAdd, children }: AddFormatProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const [typed, setTyped] = useState('')

  function submit(event: FormEvent) {
    event.preventDefault()
    const type = readMediaType(typed)
    if (!type) return
    setOpen(false)
    setTyped('')
    onAdd(type)
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    setOpen(false)
  }

  const icon = isOpen ? <X /> : <Plus />
  const toggle = {
    disabled,
    'aria-expanded': isOpen,
    onClick: () => setOpen(!isOpen),
  }
  return (
    <>
      {(!compact || !isOpen) && children}
      {isOpen && (
        <Form name="media type" className="kr-body-add" onSubmit={submit} onKeyDown={onKeyDown}>
          <TextInput
            autoFocus
            required
            size="xs"
            pattern="[^\s\/]+\/[^\s\/]+"
            aria-label={t('request.body.contentType')}
            placeholder="application/custom"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Form>
      )}
      {compact ? (
        <IconButton {...toggle} icon={icon} label={t(isOpen ? 'common.cancel' : 'request.body.addFormat')} />
      ) : (
        <Button
          {...toggle}
          size="xs"
          variant="ghost"
          className="kr-body-format"
          leadingIcon={isOpen && icon}
          title={isOpen ? undefined : t('request.body.addFormat')}
        >
          {t(isOpen ? 'common.cancel' : 'request.body.addContentType')}
        </Button>
      )}
    </>
  )
}
