/*
 * Lists the entities that match the search and reports typing and clicks to the parent, which
 * holds both search and selection. The field shows the search at once, but the filter works with a
 * deferred value, so typing stays quick while a long list catches up.
 */
import { useDeferredValue, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { searchable } from '../../base/search'
import { TextInput } from '../../ui-kit/text-input'
import type { DataModelEntity } from '../core/entities/entity'

export interface EntityListProps {
  entities: readonly DataModelEntity[]
  /**
   * As typed. Spaces at the ends are trimmed for matching, not in the field.
   */
  search: string
  onSearch: (search: string) => void
  selectedId: string | undefined
  onSelect: (id: string) => void
}

export function EntityList({ entities, search, onSearch, selectedId, onSelect }: EntityListProps) {
  const { t } = useTranslation()
  const wanted = useDeferredValue(searchable(search.trim()))
  // An entity is found by its name, table name, ref or one of its column names. Both sides go
  // through searchable, so they are compared in the same form, and an empty search finds all
  // entities.
  const found = useMemo(
    () =>
      entities.filter(({ name, tableName, ref = '', columns }) =>
        searchable([name, tableName, ref, ...columns.map((column) => column.name)].join('\n')).includes(
          wanted,
        ),
      ),
    [entities, wanted],
  )
  const list = useRef<HTMLUListElement>(null)
  // The diagram opens tables that stand far down here.
  useEffect(() => {
    // A selected entity that the search hides has no marked button, and nothing scrolls. With
    // 'nearest' the list doesn't move for one already in view.
    if (selectedId) list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [selectedId])
  const label = t('database.model.searchEntities')
  return (
    <div className="kr-entity-list">
      <TextInput
        type="search"
        size="xs"
        placeholder={label}
        aria-label={label}
        value={search}
        onChange={({ target }) => onSearch(target.value)}
      />
      {found.length === 0 && (
        <p>
          {t(entities.length > 0 ? 'database.model.noMatchingEntities' : 'database.model.noObjectSchemas')}
        </p>
      )}
      <ul ref={list}>
        {found.map(({ id, name, tableName, columns }) => (
          <li key={id}>
            <button type="button" aria-current={id === selectedId || undefined} onClick={() => onSelect(id)}>
              <strong title={name}>{name}</strong>
              <span title={tableName}>{tableName}</span>
              <small>{columns.length}</small>
            </button>
          </li>
        ))}
      </ul>
    </div>
  )
}
