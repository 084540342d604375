/*
 * Lists the findings that a scan could not resolve, each as a collapsible entry inside a
 * collapsible block with their count. A finding is worded either as a dynamic path or as an
 * unresolved contract.
 */
import { useTranslation } from 'react-i18next'
import { VisibleText } from '../../ui-kit/visible-text'
import { placeText } from '../model/place-text'
import type { UnresolvedFinding } from '../model/records'

/** Places in the code that only the running program could explain. */
export function UnresolvedFindings({ findings }: { findings: readonly UnresolvedFinding[] }) {
  const { t } = useTranslation()
  // Without findings there is no block at all, not one that counts 0.
  if (findings.length === 0) return null
  return (
    <details className="kr-scan-details">
      <summary>
        {t('scanFlow.scanWarnings')} ({findings.length})
      </summary>
      <div>
        {findings.map(({ reason, origin, message, source }, index) => {
          // Any reason other than this one gets the general wording. The text below falls back
          // from message to source to the bare reason.
          const isPath = reason === 'dynamic-path'
          return (
            <details key={index} className="kr-scan-details">
              <summary>
                {t(isPath ? 'scanFlow.dynamicPath' : 'scanFlow.unresolvedContract')}
                {origin?.file && <code>{placeText(origin)}</code>}
              </summary>
              <div>
                <p>{t(isPath ? 'scanFlow.dynamicPathHelp' : 'scanFlow.unresolvedHelp')}</p>
                <pre>
                  <VisibleText>{message || source || reason}</VisibleText>
                </pre>
              </div>
            </details>
          )
        })}
      </div>
    </details>
  )
}
