/*
 * Labels an entity with where it comes from.
 */
import { useTranslation } from 'react-i18next'
import type { DataModelEntity } from '../core/entities/entity'

const sourceKeys = {
  schema: 'database.source.schema',
  request: 'database.source.request',
  response: 'database.source.response',
  junction: 'database.er.derivedLink',
}

export function EntitySourceChip({ entity: { id, ref, source } }: { entity: DataModelEntity }) {
  const { t } = useTranslation()
  // An id that starts with 'design:' comes first, even if there is a ref; the kind of source is
  // named when there is neither.
  const text = id.startsWith('design:') ? t('database.source.design') : (ref ?? t(sourceKeys[source]))
  return (
    <span className="kr-entity-source" data-source={source}>
      {text}
    </span>
  )
}
