import { useTranslation } from 'react-i18next'
import './gone-list.css'

/** More than anybody reads: then their number says enough. */
const mostShown = 300

/** What a change deletes, struck through. */
export function GoneList({ parts }: { parts: readonly string[] }) {
  const { t } = useTranslation()
  if (parts.length === 0) return null
  return (
    <div className="kr-gone">
      <strong>{t('common.deletes')}</strong>
      <ul>
        {parts.slice(0, mostShown).map((part) => (
          <li key={part}>
            <del>
              <bdi>{part}</bdi>
            </del>
          </li>
        ))}
        {parts.length > mostShown && <li>+{parts.length - mostShown}</li>}
      </ul>
    </div>
  )
}
