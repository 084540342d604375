import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { numberText } from '../../locales/written'
import { jsonText } from '../model/report/json-text'

const mostShown = 50_000

/** A body or a value of any size: its beginning, where it is long. */
export function ValueViewer({ value }: { value: unknown }) {
  const { t } = useTranslation()
  const text = useMemo(() => (typeof value === 'string' ? value : (jsonText(value ?? '') ?? '')), [value])
  if (value === undefined || value === null || text === '') {
    return <p className="kr-scenario-none">{t('scenario.emptyBody')}</p>
  }
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: whoever has no pointer scrolls with the keys */}
      <pre tabIndex={0}>{text.slice(0, mostShown)}</pre>
      {text.length > mostShown && (
        <p className="kr-scenario-warning">
          {t('scenario.truncNote', {
            limit: numberText(mostShown),
            total: numberText(text.length),
          })}
        </p>
      )}
    </>
  )
}
