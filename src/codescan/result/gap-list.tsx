/*
 * Lists an operation's gaps as readable labels, followed by the places that
 * `untypedSchemaLocations` finds in it. The label lookup is a hook of its own so that the route
 * tree can word gaps the same way.
 */
import { useTranslation } from 'react-i18next'
import type { Operation } from '../../openapi/document'
import { gapLabelKey } from '../model/gaps'
import { untypedSchemaLocations } from '../model/untyped-schema-locations'

interface GapListProps {
  gaps: readonly string[]
  operation?: Operation
}

/** What is still open of an operation, and where its schemas say nothing. */
export function GapList({ gaps, operation }: GapListProps) {
  const gapLabel = useGapLabel()
  return (
    <ul className="kr-scan-gaps">
      {gaps.map((gap) => (
        <li key={gap}>{gapLabel(gap)}</li>
      ))}
      {untypedSchemaLocations(operation).map((location) => (
        <li key={location}>
          <code>{location}</code>
        </li>
      ))}
    </ul>
  )
}

export function useGapLabel(): (gap: string) => string {
  const { t } = useTranslation()
  // A gap without a label key is shown as it is, so entries that are not known gaps can be passed
  // too.
  return (gap) => {
    const key = gapLabelKey(gap)
    return key ? t(key) : gap
  }
}
