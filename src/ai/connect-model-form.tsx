import { type ComponentProps, type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../base/error-text'
import { newId } from '../base/id'
import { granted } from '../bridge/answers'
import { Form } from '../platform/form'
import { HandInButton } from '../platform/hand-in-button'
import { showErrorToast } from '../ui-kit/app-toaster'
import { Button } from '../ui-kit/button'
import { Notice } from '../ui-kit/notice'
import { TextInput } from '../ui-kit/text-input'
import { takeBackend, useAiBackend } from './ai-backend'
import './connect-model-form.css'

type Outcome = { kind: 'asking' | 'ready' } | { kind: 'wrong'; problem: string }

export function ConnectModelForm({ onDone }: { onDone: () => void }) {
  const { t } = useTranslation()
  const backend = useAiBackend((state) => state.backend)
  const own = backend?.kind === 'own' ? backend : undefined
  const [address, setAddress] = useState(own?.address ?? '')
  const [model, setModel] = useState(own?.model ?? '')
  const [key, setKey] = useState('')
  const [outcome, setOutcome] = useState<Outcome>()
  const requestId = useRef('')
  const isAsking = outcome?.kind === 'asking'

  // Whoever closes the dialog doesn't want this model any more.
  useEffect(() => () => void stop(requestId.current), [])

  async function connect(event: FormEvent) {
    event.preventDefault()
    if (outcome?.kind === 'ready') return onDone()
    requestId.current = newId()
    setOutcome({ kind: 'asking' })
    try {
      const ask = { requestId: requestId.current, address, model, ...(key && { key }) }
      takeBackend(granted(await window.aiModelApi!.connect(ask)).backend)
      setOutcome({ kind: 'ready' })
    } catch (error) {
      setOutcome({ kind: 'wrong', problem: errorText(error) })
    }
  }

  async function disconnect() {
    try {
      takeBackend(granted(await window.aiModelApi!.disconnect()).backend)
      onDone()
    } catch (error) {
      showErrorToast(errorText(error), undefined, 'model')
    }
  }

  const edit = (set: (text: string) => void) => ({
    // Not disabled: whoever typed here goes on here.
    readOnly: isAsking,
    onChange: ({ target }: { target: HTMLInputElement }) => {
      set(target.value)
      setOutcome(undefined)
    },
  })
  return (
    <Form name="model" className="kr-connect-model" noValidate onSubmit={(event) => void connect(event)}>
      {!own && <p>{t('aiModel.needed')}</p>}
      <p>{t('aiModel.intro')}</p>
      <Field
        label={t('aiModel.address')}
        placeholder={t('aiModel.addressPlaceholder')}
        type="url"
        value={address}
        {...edit(setAddress)}
      />
      <Field
        label={t('aiModel.model')}
        placeholder={t('aiModel.modelPlaceholder')}
        value={model}
        {...edit(setModel)}
      />
      <Field
        label={t('aiModel.key')}
        placeholder={t(own?.hasKey && address === own.address ? 'aiModel.keyKept' : 'aiModel.keyOptional')}
        type="password"
        autoComplete="off"
        value={key}
        {...edit(setKey)}
      />
      {outcome?.kind === 'ready' && <Notice variant="success">{t('aiModel.ready', { model })}</Notice>}
      {outcome?.kind === 'wrong' && (
        <Notice variant="danger" title={t('aiModel.wrong')}>
          {outcome.problem}
        </Notice>
      )}
      <footer>
        {own && !outcome && (
          <Button variant="ghost" onClick={() => void disconnect()}>
            {t('aiModel.disconnect')}
          </Button>
        )}
        {isAsking && <span role="status">{t('aiModel.asking')}</span>}
        <HandInButton
          type="submit"
          variant="primary"
          loading={isAsking}
          disabled={!address.trim() || !model.trim()}
        >
          {t(outcome?.kind === 'ready' ? 'common.close' : 'aiModel.connect')}
        </HandInButton>
      </footer>
    </Form>
  )
}

const stop = (requestId: string) => window.aiChatApi?.cancel(requestId).catch(() => {})

function Field({ label, ...input }: { label: string } & ComponentProps<typeof TextInput>) {
  const id = useId()
  return (
    <div>
      <label htmlFor={id}>{label}</label>
      <TextInput id={id} {...input} />
    </div>
  )
}
