import { type FormEvent, type RefObject, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EnvironmentSelect } from '../../documents/environment/environment-select'
import { Form } from '../../platform/form'
import { MockButton } from '../../tools/mock/mock-button'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { useVersion } from '../../ui-kit/use-version'
import { isProduction } from '../model/server-kinds'
import { type RunHostRequest, useRunHostChooser } from './run-host-chooser'
import './run-host-dialog.css'

/** Asks where the requests of a run are to go. */
export function RunHostDialog() {
  const { t } = useTranslation()
  const { request, finish } = useRunHostChooser()
  const formId = useId()
  const version = useVersion(request)
  // The page that asked goes with the dialog.
  useEffect(() => () => useRunHostChooser.getState().finish(null), [])
  const [isValid, setValid] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  return (
    <Modal
      open={request !== null}
      onClose={() => finish(null)}
      size="sm"
      title={t('debug.runHostTitle')}
      // Enter is enough where the address is right, and opens the list where there is none yet.
      initialFocusEl={() =>
        request?.options.length && !request.initialUrl
          ? (field.current?.form?.querySelector('button') ?? null)
          : field.current
      }
      footer={
        <>
          <Button onClick={() => finish(null)}>{t('common.cancel')}</Button>
          <Button type="submit" form={formId} variant="primary" disabled={!isValid}>
            {t('debug.runHostConfirm')}
          </Button>
        </>
      }
    >
      {request && (
        <HostForm
          key={version}
          id={formId}
          request={request}
          field={field}
          onValidity={setValid}
          onChoose={finish}
        />
      )}
    </Modal>
  )
}

interface HostFormProps {
  id: string
  request: RunHostRequest
  field: RefObject<HTMLInputElement | null>
  onValidity: (isValid: boolean) => void
  onChoose: (url: string) => void
}

function HostForm({ id, request, field, onValidity, onChoose }: HostFormProps) {
  const { t } = useTranslation()
  const { options, initialUrl, hasLocalSteps, documentId } = request
  const [url, setUrl] = useState(initialUrl)
  const [optionId, setOptionId] = useState(options.find((option) => option.url === initialUrl)?.id ?? '')
  const fieldId = useId()
  const isValid = isBaseUrl(url.trim())
  const server = options.find(({ id }) => id === optionId) ?? { name: '', url }
  useEffect(() => onValidity(isValid), [isValid, onValidity])

  function submit(event: FormEvent) {
    event.preventDefault()
    if (isValid) onChoose(url.trim().replace(/\/+$/, ''))
  }
  return (
    <Form name="run" id={id} className="kr-run-host" onSubmit={submit}>
      <p>{t('debug.runHostDescription')}</p>
      {hasLocalSteps && <p>{t('debug.runHostLocal')}</p>}
      <EnvironmentSelect
        appearance="chip"
        isClosed
        placeholder={url || options.length === 0 ? undefined : t('debug.runHostWhich')}
        own={{
          servers: options,
          value: optionId,
          onSelect(chosen) {
            setOptionId(chosen)
            setUrl(options.find((option) => option.id === chosen)?.url ?? url)
          },
        }}
      />
      <label htmlFor={fieldId}>{t('debug.runHostUrl')}</label>
      <TextInput
        ref={field}
        id={fieldId}
        value={url}
        placeholder="https://api.example.com/v1"
        aria-invalid={(url.trim() !== '' && !isValid) || undefined}
        onChange={({ target }) => {
          setOptionId('')
          setUrl(target.value)
        }}
      />
      {documentId && window.mockApi && !initialUrl && options.length === 0 && !url && (
        // Whoever has typed another address meanwhile means that one.
        <MockButton documentId={documentId} onStarted={(mock) => setUrl((typed) => typed || mock)} />
      )}
      {isValid && isProduction(server) && <Notice variant="warning">{t('debug.runHostProduction')}</Notice>}
      <em role="status">{url.trim() !== '' && !isValid && t('debug.runHostInvalid')}</em>
    </Form>
  )
}

function isBaseUrl(text: string): boolean {
  if (!URL.canParse(text)) return false
  const { protocol, username, password } = new URL(text)
  return /^https?:$/.test(protocol) && !username && !password && !/[?#]/.test(text)
}
