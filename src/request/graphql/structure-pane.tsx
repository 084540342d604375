/*
 * Lists the root fields of the chosen operation and lets them be searched, filtered and folded.
 * StructurePane takes the schema, operation and roots from the builder's shared state, keeps the
 * search text to itself and derives the visible fields from both. RootFieldList then draws just
 * the rows near the scroll position. Without a schema, or with no field to show, a note takes the
 * place of the list.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { useDeferredValue, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Eye, EyeOff, FoldVertical, RefreshCw, RotateCcw, Undo2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import { type GraphqlField, type OperationKind, rootTypeOf } from '../model/graphql/schema-index'
import { useBuilder, useBuilderState } from './builder-context'
import { RootFieldItem } from './root-field-item'

export interface StructurePaneProps {
  /** The server has told its schema, and it still is the request's. */
  hasSchema: boolean
  /**
   * Shown on both buttons that fetch the schema, the one in the toolbar and the one in the empty
   * state.
   */
  loading: boolean
  onRefreshSchema: () => void
}

/**
 * One shared array, so that the memo below sees the same fields at each render. Its identity also
 * tells a root type that is missing or has no field list from a search without a match.
 */
const noFields: readonly GraphqlField[] = []

/** What the server can be asked for, to tick. */
export function StructurePane({ hasSchema, loading, onRefreshSchema }: StructurePaneProps) {
  const { t } = useTranslation()
  const builder = useBuilder()
  // Each member is a plain value or a reference that the state itself holds, so useShallow finds
  // them equal until one really changes; an array built in here would be new every time. isFlat
  // turns off the button that folds all, and isCleared turns the clear button into one that
  // undoes.
  const { schema, operation, roots, hidesDeprecated, isFlat, isEmpty, isCleared } = useBuilderState(
    useShallow((state) => ({
      schema: state.schema,
      operation: state.operation,
      roots: state.structure.roots,
      hidesDeprecated: state.hidesDeprecated,
      isFlat: state.open.size === 0 && state.structure.expanded.size === 0,
      isEmpty: state.structure.roots.length === 0 && !state.document && !state.variables,
      isCleared: state.taken?.by === 'clear',
    })),
  )
  const [search, setSearch] = useState('')
  // The input follows the search at once, while the filter may lag behind, so typing stays quick
  // with a long list. Blanks alone are trimmed to nothing, which any text includes, so they hide
  // no field.
  const wanted = useDeferredValue(search.trim().toLowerCase())
  const fields = rootTypeOf(schema, operation)?.fields ?? noFields
  // Right after a key press the deferred text is still the old one, and the memo returns the old
  // list without filtering. The line break keeps a match from running across name and description:
  // "identity" does not find a field "id" described as "Entity key".
  const shown = useMemo(
    () =>
      fields.filter(
        ({ name, description, isDeprecated }) =>
          // What is in the query can be taken out.
          (!hidesDeprecated || !isDeprecated || roots.some(({ field }) => field.name === name)) &&
          `${name}\n${description ?? ''}`.toLowerCase().includes(wanted),
      ),
    [fields, roots, hidesDeprecated, wanted],
  )
  return (
    <div className="kr-query-structure">
      <header>
        <NativeSelect
          size="xs"
          aria-label={t('graphql.operationKind')}
          value={operation}
          onChange={({ target }) => builder.chooseOperation(target.value as OperationKind)}
        >
          <option>query</option>
          <option disabled={!schema.mutationTypeName}>mutation</option>
        </NativeSelect>
        <TextInput
          size="xs"
          type="search"
          aria-label={t('graphql.searchFields')}
          placeholder={t('graphql.searchFields')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <div role="toolbar" aria-label={t('graphql.treeActions')}>
          <IconButton
            icon={hidesDeprecated ? <EyeOff /> : <Eye />}
            label={t(hidesDeprecated ? 'graphql.showDeprecated' : 'graphql.hideDeprecated')}
            active={hidesDeprecated}
            onClick={() => builder.setState({ hidesDeprecated: !hidesDeprecated })}
          />
          <IconButton
            icon={<RefreshCw />}
            label={t('graphql.refreshSchema')}
            loading={loading}
            onClick={onRefreshSchema}
          />
          <IconButton
            icon={<FoldVertical />}
            label={t('graphql.collapseAll')}
            disabled={isFlat}
            onClick={builder.collapseAll}
          />
          <IconButton
            icon={isCleared ? <Undo2 /> : <RotateCcw />}
            label={t(isCleared ? 'common.undo' : 'graphql.clear')}
            disabled={isEmpty && !isCleared}
            onClick={isCleared ? builder.bringBack : builder.clear}
          />
        </div>
      </header>
      {!hasSchema ? (
        <EmptyState
          size="compact"
          title={t('graphql.noSchema')}
          action={
            <Button loading={loading} onClick={onRefreshSchema}>
              {t(loading ? 'graphql.fetching' : 'graphql.fetchSchema')}
            </Button>
          }
        />
      ) : shown.length > 0 ? (
        <RootFieldList key={operation} fields={shown} />
      ) : (
        <p>{fields === noFields ? t('graphql.noRootType', { operation }) : t('graphql.noMatch')}</p>
      )}
    </div>
  )
}

/** Some servers have a thousand of them. */
function RootFieldList({ fields }: { fields: readonly GraphqlField[] }) {
  // The parent keys this component by operation, so another operation starts with a new
  // virtualizer and a new scroll position.
  const list = useRef<HTMLDivElement>(null)
  const rows = useVirtualizer({
    count: fields.length,
    // A function, because the ref is still null while the first render runs.
    getScrollElement: () => list.current,
    // Measured heights are kept by this key. With the name instead of the index, a row keeps its
    // height when a search moves it to another place.
    getItemKey: (index) => fields[index]!.name,
    // A guess in pixels for rows not measured yet. measureElement puts the real height in its
    // place and finds the row's index in data-index.
    estimateSize: () => 28,
    overscan: 12,
  })
  // The inner box is as high as all rows together, which gives the scrollbar its right size, and
  // each drawn row is shifted to its own start.
  return (
    <div ref={list} className="kr-query-fields">
      <div style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ key, index, start }) => (
          <div
            key={key}
            ref={rows.measureElement}
            data-index={index}
            style={{ transform: `translateY(${start}px)` }}
          >
            <RootFieldItem field={fields[index]!} />
          </div>
        ))}
      </div>
    </div>
  )
}
