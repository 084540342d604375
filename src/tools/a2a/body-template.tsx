/*
 * Builds an example body from the configuration and shows it as a preview; only the button inside
 * the preview hands it to `onExample`. Two states steer this: `preview` holds the text while it
 * waits for a decision, and `outcome` says what became of the last attempt.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import type { JsonObject } from '../../base/record'
import { defaultA2ARequestBody } from '../../request/model/a2a'
import { Button } from '../../ui-kit/button'

interface BodyTemplateProps {
  config: JsonObject
  onExample: (body: string) => void
  readOnly: boolean
}

/** Offers a body for the chosen method. What the user has written is only replaced when they say so. */
export function BodyTemplate({ config, onExample, readOnly }: BodyTemplateProps) {
  const { t } = useTranslation()
  const [preview, setPreview] = useState<string>()
  // Undefined while there is nothing to say, an empty object once a body was applied, and one with
  // `error` when building it failed.
  const [outcome, setOutcome] = useState<{ error?: string }>()

  function generate() {
    // Clears the message of the last attempt, which would otherwise stand beside the new preview.
    setOutcome(undefined)
    try {
      setPreview(JSON.stringify(defaultA2ARequestBody(config), null, 2))
    } catch (error) {
      setOutcome({ error: errorText(error) })
    }
  }
  return (
    <>
      <Button title={t('a2a.templateHint')} disabled={readOnly} onClick={generate}>
        {t('a2a.example')}
      </Button>
      {outcome && (
        <p role={outcome.error ? 'alert' : 'status'}>{outcome.error ?? t('a2a.templateApplied')}</p>
      )}
      {preview !== undefined && (
        <section aria-label={t('a2a.templatePreview')}>
          <h3>{t('a2a.templatePreview')}</h3>
          <p>{t('a2a.templateHint')}</p>
          <pre>{preview}</pre>
          <footer>
            <Button size="xs" onClick={() => setPreview(undefined)}>
              {t('common.cancel')}
            </Button>
            <Button
              variant="primary"
              size="xs"
              disabled={readOnly}
              onClick={() => {
                // Hands over the very text that was shown instead of building it again, then
                // closes the preview and reports success.
                onExample(preview)
                setPreview(undefined)
                setOutcome({})
              }}
            >
              {t('a2a.applyTemplate')}
            </Button>
          </footer>
        </section>
      )}
    </>
  )
}
