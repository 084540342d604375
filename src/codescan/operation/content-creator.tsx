/*
 * The form for a new response or a new media type. It keeps what is typed in its own state, and on
 * every render derives from it which fields to show and whether the entry is complete or exists
 * already. Only when it is submitted does anything reach the caller, through `onCreate` and then
 * `onClose`; the form changes no document itself.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Combobox } from '../../ui-kit/combobox'
import { TextInput } from '../../ui-kit/text-input'
import { hasNoBody, isSameMediaType, knownMediaTypes } from './new-media'

interface ContentCreatorProps {
  /** A new response; else only a media type. */
  response?: boolean
  /** Statuses of responses, or media types, that are there already. */
  existing: readonly string[]
  label: string
  help?: string
  /**
   * For a media type alone, `status` still carries the value it began with, such as `200`, and
   * means nothing. `media` is missing where a response has no body.
   */
  onCreate: (created: { status: string; description: string; media?: string }) => void
  onClose: () => void
}

/**
 * The order decides what is suggested: where 200 and 404 exist, the form begins with 201.
 */
const commonStatuses = ['200', '201', '202', '204', '400', '404', '500', 'default']
/**
 * Takes `404`, `4XX` and `default`, but neither `20` nor `4xx`.
 */
const isStatus = (text: string) => /^(?:[1-5](?:\d\d|XX)|default)$/.test(text)
const isMediaType = (text: string) => /^[^\s/]+\/[^\s/]+$/.test(text)

/** Asks for what a new response or media type can't do without. */
export function ContentCreator(props: ContentCreatorProps) {
  const { response = false, existing, label, onCreate, onClose } = props
  const { t } = useTranslation()
  // For a response, `existing` holds statuses, so no media type is ruled out.
  const isKnown = (mediaType: string) =>
    !response && existing.some((each) => isSameMediaType(each, mediaType))
  const [status, setStatus] = useState(() => commonStatuses.find((each) => !existing.includes(each)) ?? '')
  const [description, setDescription] = useState('')
  // What the person wants is kept apart from what the status allows. Typing 204 hides the body,
  // and going back to 200 brings it back if it was wanted before.
  const [wantsBody, setWantsBody] = useState(true)
  const [typed, setTyped] = useState(() => knownMediaTypes.find((each) => !isKnown(each)) ?? '')

  const media = typed.trim()
  const hasBody = !response || (wantsBody && !hasNoBody(status))
  // Statuses are compared exactly, media types without regard to case or outer spaces.
  const exists = response ? existing.includes(status) : isKnown(media)
  const isComplete = (!response || isStatus(status)) && (!hasBody || isMediaType(media))

  return (
    <Form
      name="content"
      className="kr-scan-creator"
      onSubmit={(event) => {
        // Otherwise the browser would send the form and load the page anew.
        event.preventDefault()
        onCreate({ status, description, ...(hasBody && { media }) })
        onClose()
      }}
    >
      <h3>{label}</h3>
      <p>{props.help ?? t('scanFlow.createMediaHelp')}</p>
      {response && (
        <>
          <label>
            {t('scanFlow.statusCode')}
            <TextInput
              autoFocus
              value={status}
              onChange={({ target }) => setStatus(target.value.replace(/\s/g, ''))}
            />
          </label>
          <label>
            {t('scanFlow.description')}
            <TextInput value={description} onChange={({ target }) => setDescription(target.value)} />
          </label>
          <label className="kr-scan-check">
            <Checkbox
              checked={hasBody}
              disabled={hasNoBody(status)}
              onChange={({ target }) => setWantsBody(target.checked)}
            />
            {t('scanFlow.hasResponseBody')}
          </label>
        </>
      )}
      {hasBody && (
        <Combobox
          label={t('scanFlow.mediaType')}
          value={typed}
          onValueChange={setTyped}
          options={knownMediaTypes.filter((each) => !isKnown(each))}
        />
      )}
      {exists && <p role="status">{t('scanFlow.alreadyExists')}</p>}
      <div>
        <Button onClick={onClose}>{t('codeScan.cancel')}</Button>
        <HandInButton type="submit" variant="primary" disabled={exists || !isComplete}>
          {label}
        </HandInButton>
      </div>
    </Form>
  )
}
