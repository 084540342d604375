/*
 * Puts the list of entities beside the details of the selected one, in two panels that the user
 * can resize. Search, selection and table names belong to the parent; this component passes them
 * down and hands changes back up. The detail is keyed by entity id, so another selection mounts it
 * afresh and ends what the old one had pending.
 */
import { useTranslation } from 'react-i18next'
import { AdaptiveSplit } from '../../ui-kit/adaptive-split'
import { EmptyState } from '../../ui-kit/empty-state'
import { Database } from '../../ui-kit/icons'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import type { TableOverrides } from '../core/entities/entity'
import { EntityDetail, type EntityDetailProps } from './entity-detail'
import { EntityList, type EntityListProps } from './entity-list'
import './entities.css'

interface EntityBrowserProps
  extends EntityListProps,
    Pick<EntityDetailProps, 'dialect' | 'view' | 'onView' | 'onNamed'> {
  /**
   * What the user typed, by entity id. An entity without an entry goes by its derived name.
   */
  tableNames: TableOverrides
  /** Absent while a saved design names the tables. */
  onTableNames?: (tableNames: TableOverrides) => void
}

export function EntityBrowser({
  entities,
  search,
  onSearch,
  selectedId,
  onSelect,
  tableNames,
  onTableNames,
  ...detail
}: EntityBrowserProps) {
  const { t } = useTranslation()
  // An id that is unset or no longer exists falls back to the first entity, and the list marks
  // that one too. The search doesn't matter here: it filters inside EntityList, so the detail
  // stays even when its entity is filtered out. Without entities the empty state shows.
  const selected = entities.find(({ id }) => id === selectedId) ?? entities[0]
  return (
    <AdaptiveSplit
      panels={[
        { id: 'entities', minSize: '200px', maxSize: '420px' },
        { id: 'detail', minSize: '320px' },
      ]}
      defaultSizes={[26, 74]}
      storageKey="korrindal:datamodel:split"
    >
      <SplitterPanel id="entities">
        <EntityList
          entities={entities}
          search={search}
          onSearch={onSearch}
          selectedId={selected?.id}
          onSelect={onSelect}
        />
      </SplitterPanel>
      <SplitterHandle id="entities:detail" label={t('database.model.resizePanels')} />
      <SplitterPanel id="detail">
        {selected ? (
          <EntityDetail
            {...detail}
            key={selected.id}
            entity={selected}
            entities={entities}
            typedName={tableNames[selected.id]}
            onTableName={onTableNames && ((name) => onTableNames({ ...tableNames, [selected.id]: name }))}
          />
        ) : (
          <EmptyState
            icon={<Database />}
            title={t('database.model.noModelsTitle')}
            description={t('database.model.noModelsDesc')}
          />
        )}
      </SplitterPanel>
    </AdaptiveSplit>
  )
}
