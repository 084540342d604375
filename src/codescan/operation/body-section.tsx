/*
 * Edits the request body of a draft: a list of its media types, and beside it the schema of the
 * chosen one or the form that adds another. The body itself is not kept here. Each change builds a
 * new draft for `onChange`, and the next render reads the body from that; the only state is which
 * media type is chosen and whether the form is open.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { recordOf } from '../../base/record'
import type { MediaType, Operation } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Plus } from '../../ui-kit/icons'
import { ContentCreator } from './content-creator'
import { ItemList } from './item-list'
import { MediaSchema } from './media-schema'
import { newMedia } from './new-media'
import type { SectionProps } from './section-props'

/** The last of them takes the body with it. */
function withoutMedia({ requestBody, ...rest }: Operation, mediaType: string): Operation {
  // As long as one media type is left, the other members of the body, such as `required`, stay.
  // After the last, the result has no `requestBody` member at all, rather than one with empty
  // content.
  const { [mediaType]: _, ...content } = requestBody?.content ?? {}
  return Object.keys(content).length > 0 ? { ...rest, requestBody: { ...requestBody, content } } : rest
}

/** What is sent: its media types, and the schema of each. */
export function BodySection({ draft, document, onChange }: SectionProps) {
  const { t } = useTranslation()
  const { requestBody } = draft
  const content = requestBody?.content ?? {}
  const mediaTypes = Object.keys(content)
  const [chosen, setChosen] = useState('')
  const [isCreating, setIsCreating] = useState(false)
  // The choice may name nothing that exists, as at the start or after a removal. The first media
  // type then takes its place, and without any there is no schema to show.
  const current = mediaTypes.includes(chosen) ? chosen : mediaTypes[0]

  // A body that is a reference is shown but can't be edited here. The return has to come after the
  // hooks, since React needs the same ones on every render.
  if (requestBody?.$ref) return <code>{requestBody.$ref}</code>

  // Also makes the body where there is none yet, because spreading `undefined` adds nothing.
  const setMedia = (mediaType: string, media: MediaType) =>
    onChange({ ...draft, requestBody: { ...requestBody, content: { ...content, [mediaType]: media } } })
  const addLabel = t(requestBody ? 'scanFlow.addMedia' : 'scanFlow.addRequestBody')

  return (
    <div className="kr-scan-items">
      <div>
        <Button size="xs" leadingIcon={<Plus />} onClick={() => setIsCreating(true)}>
          {t('scanFlow.addMedia')}
        </Button>
        <ItemList
          label={t('scanFlow.wireFormat')}
          items={mediaTypes}
          current={isCreating ? undefined : current}
          onChoose={(mediaType) => {
            setIsCreating(false)
            setChosen(mediaType)
          }}
        />
      </div>
      <div>
        {requestBody ? (
          <label className="kr-scan-check">
            <Checkbox
              checked={requestBody.required ?? false}
              onChange={({ target }) =>
                onChange({ ...draft, requestBody: { ...requestBody, required: target.checked } })
              }
            />
            {t('scanFlow.requestBody')} · {t('scanFlow.required')}
          </label>
        ) : (
          <p>{t('scanFlow.emptyBody')}</p>
        )}
        {isCreating ? (
          <ContentCreator
            label={addLabel}
            existing={mediaTypes}
            onCreate={({ media = '' }) => {
              // Without `response` the form always hands over a media type, and it refuses those
              // that exist, so this replaces no schema.
              setMedia(media, newMedia())
              setChosen(media)
            }}
            onClose={() => setIsCreating(false)}
          />
        ) : (
          current && (
            <MediaSchema
              key={current}
              mediaType={current}
              media={recordOf(content[current]) as MediaType}
              document={document}
              onChange={(media) => setMedia(current, media)}
              onRemove={() => onChange(withoutMedia(draft, current))}
            />
          )
        )}
      </div>
    </div>
  )
}
