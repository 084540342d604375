import { useTranslation } from 'react-i18next'
import { Notice } from '../../ui-kit/notice'

/** Where the code says something else than the document, which has kept what somebody wrote. */
export function CodeDifferences({ places = [] }: { places?: readonly string[] }) {
  const { t } = useTranslation()
  if (places.length === 0) return null
  return (
    <Notice variant="warning" title={t('codeScan.codeDiffers')}>
      <ul className="kr-scan-gaps">
        {places.map((place) => (
          <li key={place}>
            <code>{place}</code>
          </li>
        ))}
      </ul>
    </Notice>
  )
}
