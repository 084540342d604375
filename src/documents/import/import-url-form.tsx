/*
 * Asks for one address in a controlled form. The text lives with the caller: each edit goes out
 * through `onChange`, and `onSubmit` carries no address, so the caller submits the `url` it
 * already holds.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { TextInput } from '../../ui-kit/text-input'

interface ImportUrlFormProps {
  url: string
  onChange: (url: string) => void
  isBusy: boolean
  onSubmit: () => void
  onCancel: () => void
}

/**
 * While `isBusy`, the field is locked, but Cancel stays usable.
 */
export function ImportUrlForm({ url, onChange, isBusy, onSubmit, onCancel }: ImportUrlFormProps) {
  const { t } = useTranslation()
  const fieldId = useId()
  // `noValidate` turns off the browser's own check of `type="url"`, so text that is no complete
  // address still reaches `onSubmit`.
  return (
    <Form
      name="address"
      className="kr-import-url"
      noValidate
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault()
        onSubmit()
      }}
    >
      <label htmlFor={fieldId}>URL</label>
      <TextInput
        id={fieldId}
        type="url"
        autoFocus
        value={url}
        disabled={isBusy}
        placeholder="https://api.example.com/openapi.json"
        onChange={(event) => onChange(event.target.value)}
      />
      <div className="kr-import-actions">
        {isBusy && <span role="status">{t('common.loading')}</span>}
        <Button onClick={onCancel}>{t('common.cancel')}</Button>
        <Button type="submit" variant="primary" loading={isBusy} disabled={!url.trim()}>
          {t(isBusy ? 'import.importing' : 'common.open')}
        </Button>
      </div>
    </Form>
  )
}
