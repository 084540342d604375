/*
 * Edits an operation's responses on two levels: `ResponsesSection` picks a status, and
 * `ResponseFields` edits that response and its media types. Both levels work alike: a remembered
 * key chooses the entry, the first entry stands in when that key is not there, and a flag swaps
 * the editor for a `ContentCreator`. Nothing is changed in place. An edit to a schema is copied
 * into its content, then the response, then the draft, which goes out through `onChange`.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { recordOf } from '../../base/record'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { MediaType, Response } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Plus, Trash2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import { ContentCreator } from './content-creator'
import { ItemList } from './item-list'
import { MediaSchema } from './media-schema'
import { hasNoBody, newMedia } from './new-media'
import type { SectionProps } from './section-props'

/** What comes back: a response for each status, in one or several media types. */
export function ResponsesSection({ draft, document, onChange }: SectionProps) {
  const { t } = useTranslation()
  const responses = draft.responses ?? {}
  const statuses = Object.keys(responses)
  // Only a wish: it may be empty or name a status that has been removed, so read `status` below
  // instead.
  const [chosen, setChosen] = useState('')
  // An operation without responses starts with the form for the first one. This holds on mounting
  // only: removing the last response later shows the empty hint.
  const [isCreating, setIsCreating] = useState(statuses.length === 0)
  // With 200 and 404 present and 404 chosen, removing 404 falls back to 200. It is `undefined`
  // when there are no responses. Numeric keys come first in ascending order in a JavaScript
  // object, so 200 precedes 404 and `default` whatever was added first.
  const status = statuses.includes(chosen) ? chosen : statuses[0]

  // Adds the status or replaces its response; the other statuses are carried over.
  const setResponse = (name: string, response: Response) =>
    onChange({ ...draft, responses: { ...responses, [name]: response } })

  return (
    <div className="kr-scan-items">
      <div>
        <Button size="xs" leadingIcon={<Plus />} onClick={() => setIsCreating(true)}>
          {t('scanFlow.addStatusCode')}
        </Button>
        <ItemList
          label={t('scanFlow.responses')}
          items={statuses}
          current={isCreating ? undefined : status}
          onChoose={(name) => {
            // Choosing an entry also leaves the creation form, which would otherwise go on
            // covering it.
            setIsCreating(false)
            setChosen(name)
          }}
        />
      </div>
      <div>
        {statuses.length === 0 && <p>{t('scanFlow.emptyResponses')}</p>}
        {isCreating ? (
          <ContentCreator
            response
            label={t('scanFlow.addStatusCode')}
            help={t('scanFlow.createResponseHelp')}
            existing={statuses}
            onCreate={({ status, description, media }) => {
              // Without a media type the response gets no `content` key at all, instead of an
              // empty one.
              setResponse(status, { description, ...(media && { content: { [media]: newMedia() } }) })
              // Until the new draft arrives this status is not among `statuses`, and the fallback
              // above bridges the gap.
              setChosen(status)
            }}
            onClose={() => setIsCreating(false)}
          />
        ) : (
          status && (
            <RefusedTexts of={status}>
              <ResponseFields
                key={status}
                status={status}
                // Nobody may have written more than its status.
                response={recordOf(responses[status]) as Response}
                document={document}
                onChange={(response) => setResponse(status, response)}
                onRemove={() => {
                  // Copies all but this status. `chosen` may still name it, which the fallback
                  // takes care of.
                  const { [status]: _, ...others } = responses
                  onChange({ ...draft, responses: others })
                }}
              />
            </RefusedTexts>
          )
        )}
      </div>
    </div>
  )
}

interface ResponseFieldsProps extends Pick<SectionProps, 'document'> {
  status: string
  response: Response
  onChange: (response: Response) => void
  onRemove: () => void
}

/**
 * Mounted with the status as key, so the chosen media type and an open creation form do not carry
 * over from one status to another.
 */
function ResponseFields({ status, response, document, onChange, onRemove }: ResponseFieldsProps) {
  const { t } = useTranslation()
  const [chosen, setChosen] = useState('')
  const [isCreating, setIsCreating] = useState(false)
  // Built once because both the reference view and the full form show it.
  const remove = (
    <Button size="xs" leadingIcon={<Trash2 />} onClick={onRemove}>
      {t('scanFlow.removeItem', { name: status })}
    </Button>
  )
  // A reference can only be removed here, not edited. This return has to stay below the hooks,
  // since React needs the same hooks on every render.
  if (response.$ref) {
    return (
      <header className="kr-scan-item-header">
        <code>{response.$ref}</code>
        {remove}
      </header>
    )
  }

  // For a status that `hasNoBody` names, the format picker and creator are hidden, but content
  // that is already there still reaches `MediaSchema` and can be removed.
  const content = response.content ?? {}
  const mediaTypes = Object.keys(content)
  // The same fallback as for statuses: a removed or not yet arrived media type gives way to the
  // first one, and `undefined` means there is none.
  const current = mediaTypes.includes(chosen) ? chosen : mediaTypes[0]
  const setMedia = (name: string, media: MediaType) =>
    onChange({ ...response, content: { ...content, [name]: media } })

  return (
    <>
      <header className="kr-scan-item-header">
        <label>
          {status} · {t('scanFlow.description')}
          <TextInput
            value={response.description ?? ''}
            onChange={({ target }) => onChange({ ...response, description: target.value })}
          />
        </label>
        {remove}
      </header>
      {!hasNoBody(status) &&
        (isCreating ? (
          <ContentCreator
            label={t('scanFlow.addResponseFormat')}
            help={t('scanFlow.responseFormatHelp', { status })}
            existing={mediaTypes}
            onCreate={({ media = '' }) => {
              setMedia(media, newMedia())
              // Without this, adding a second format would leave the first one on screen.
              setChosen(media)
            }}
            onClose={() => setIsCreating(false)}
          />
        ) : (
          <div className="kr-scan-formats">
            {mediaTypes.length > 0 ? (
              <NativeSelect
                size="xs"
                aria-label={t('scanFlow.wireFormat')}
                value={current}
                onChange={({ target }) => setChosen(target.value)}
              >
                {mediaTypes.map((name) => (
                  <option key={name}>{name}</option>
                ))}
              </NativeSelect>
            ) : (
              <span>{t('scanFlow.noResponseContent')}</span>
            )}
            <Button size="xs" leadingIcon={<Plus />} onClick={() => setIsCreating(true)}>
              {t('scanFlow.addResponseFormat')}
            </Button>
          </div>
        ))}
      {current && !isCreating && (
        <MediaSchema
          key={current}
          mediaType={current}
          media={recordOf(content[current]) as MediaType}
          document={document}
          onChange={(media) => setMedia(current, media)}
          onRemove={() => {
            // Takes out one media type and sets the response apart from its `content`, so that the
            // key can be dropped altogether.
            const { [current]: _, ...others } = content
            const { content: __, ...rest } = response
            // Removing `application/json` while `text/plain` remains keeps `content` with that one
            // entry. Removing the last entry leaves a response without `content`, not with an
            // empty object.
            onChange(Object.keys(others).length > 0 ? { ...rest, content: others } : rest)
          }}
        />
      )}
    </>
  )
}
