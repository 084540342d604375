import { useTranslation } from 'react-i18next'
import { excerptKey, type RelatedExcerpt } from '../model/related-code'
import { OpenFullFile, RelatedCodeView } from './related-code-view'

interface RelatedCodeListProps {
  related: readonly RelatedExcerpt[]
  awaitsSymbols: boolean | undefined
}

/** What a change uses, and who uses it. */
export function RelatedCodeList({ related, awaitsSymbols }: RelatedCodeListProps) {
  const { t } = useTranslation()
  return (
    <div className="kr-related">
      {related.map((excerpt) => (
        <details key={excerptKey(excerpt)} open={related.length === 1}>
          <summary>
            {t(`qualityReview.${excerpt.kind}`)} · <b>{excerpt.symbol}</b>
            <small title={excerpt.path}>
              {excerpt.path}:L{excerpt.line}–{excerpt.endLine}
            </small>
          </summary>
          <RelatedCodeView {...excerpt} />
          <OpenFullFile place={excerpt} />
        </details>
      ))}
      {related.length === 0 && (
        <p>{t(awaitsSymbols ? 'qualityReview.scanPhase.analyze' : 'qualityReview.noRelations')}</p>
      )}
      <small>{t('qualityReview.relationLimit')}</small>
    </div>
  )
}
