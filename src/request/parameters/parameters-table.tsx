/*
 * Puts the parameters table together. useParameterRows turns the parameters into rows and gives
 * the ways to edit, move and remove them, and useMadeValues fills the chosen ones. The set of
 * chosen ids is the table's own state, and parameters and values belong to the caller. Only the
 * rows in view are rendered, with empty rows as high as the missing ones before and after them,
 * which is why one height has to hold for all rows. Head, rows and column borders share the same
 * list of visible columns.
 */
import { type CSSProperties, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { OpenApiDocument } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { Sparkles, Trash2 } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { useCompactWidth } from '../../ui-kit/use-compact-width'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import type { ColumnId } from '../model/column-widths'
import type { EditorVariable } from '../model/editor-variables'
import { isBlank, rowKeys } from '../model/parameter-rows'
import { parameterHint } from '../model/parameter-schema'
import type { ParameterValues } from '../model/saved-debug-request'
import { useReorder } from '../use-reorder'
import { ColumnBorders } from './column-borders'
import { ParameterRowView } from './parameter-row-view'
import { ParametersHead } from './parameters-head'
import './parameters-table.css'
import { useColumnWidths } from './use-column-widths'
import { useMadeValues } from './use-made-values'
import { type ParameterOwner, useParameterRows } from './use-parameter-rows'
import { useRowTexts } from './use-row-texts'
import { useRowsInView } from './use-rows-in-view'

export interface ParametersTableProps extends Omit<ParameterOwner, 'values'> {
  /**
   * Optional here, unlike in ParameterOwner, since a table in design mode has no saved values.
   */
  values?: ParameterValues
  /** Where a parameter goes that is typed into the last row; without it there is no such row. */
  autoAppendLocation?: string
  /** The root of references. */
  document?: OpenApiDocument
  variables?: readonly EditorVariable[]
  /** What is wrong with a value, by its key. */
  problems?: ReadonlyMap<string, string>
  /**
   * Also takes away the blank last row, whatever autoAppendLocation says.
   */
  readOnly?: boolean
  showType?: boolean
  showRequired?: boolean
  showDescription?: boolean
}

/**
 * One shared object, so that a table without values passes the same identity on each render.
 */
const noValues: ParameterValues = {}
/**
 * In pixels. The filler rows are calculated from it, so a real row of another height would shift
 * the scroll position.
 */
const plainHeight = 37
/** With a line below the value. */
const explainedHeight = 54
/** A narrower table says below the value what it is. */
const leastForThree = 460

/** Parameters as rows: named, valued, chosen, ordered, described, and filled with made-up values. */
export function ParametersTable(props: ParametersTableProps) {
  const { mode, values = noValues, document, variables, readOnly = false } = props
  const { showType = false, showRequired = false, showDescription = false } = props
  const { t } = useTranslation()
  const rowTexts = useRowTexts()
  const { rows, setValues, move, remove, actions } = useParameterRows(
    { ...props, values },
    readOnly ? undefined : props.autoAppendLocation,
  )
  const { isBusy, failure, makeValues } = useMadeValues({ rows, values, setValues }, document)

  // Request rows also have a switch beside the handle and the checkbox, so they need the wider
  // column.
  const selectionWidth = mode === 'request' ? 72 : 42
  // Looked up by the row object itself, so only rows from this same array find their key.
  const keys = rowKeys(rows)
  // Leaves out the blank row, which can be neither chosen nor moved.
  const named = rows.filter((row) => !isBlank(row))
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  // Ids of rows that are gone may linger in the set; going through the present rows drops them and
  // keeps the table's order.
  const selected = named.filter(({ id }) => chosen.has(id))
  // The rows are memoized, and a new function on each render would redraw them all.
  const { choose } = useSteadyCallbacks({
    choose(id: string, isChosen: boolean) {
      // Copied, because React ignores a state update with the same object.
      const next = new Set(chosen)
      if (isChosen) next.add(id)
      else next.delete(id)
      setChosen(next)
    },
  })

  // A single hint makes every row tall in a narrow table, as the filler rows rely on equal
  // heights.
  const isExplained =
    mode === 'request' && named.some(({ parameter }) => parameterHint(parameter, document) !== '')
  const { ref: table, compact } = useCompactWidth(leastForThree)
  // A wide table has a column for hints; a narrow one puts them below the value.
  const showHint = mode === 'request' && !compact
  const rowHeight = isExplained && compact ? explainedHeight : plainHeight
  // The order has to match that of the cells in ParameterRowView, or contents would stand under
  // the wrong heading.
  const visible: ColumnId[] = ['name', 'value']
  if (showType) visible.push('type')
  if (showRequired) visible.push('required')
  if (showDescription || showHint) visible.push('description')
  const body = useRef<HTMLTableSectionElement>(null)
  const sizing = useColumnWidths(table, visible, selectionWidth)
  // The range to render, with end exclusive. A start of 20 at 37 pixels puts a filler of 740
  // pixels above.
  const { start, end } = useRowsInView(body, rows.length, rowHeight)
  // Counts the named rows only, so the blank one is no target for a move.
  const { handlers, markOf } = useReorder({ count: named.length, onMove: move, disabled: readOnly })

  // The row count for screen readers includes the head and the rows that are not rendered. Within
  // the slice, place counts from 0, so start is added: the fourth rendered row after a start of 20
  // has place 23.
  return (
    <div ref={table} className="kr-parameters">
      {failure && <Notice variant="danger">{failure}</Notice>}
      {selected.length > 0 && (
        <div
          role="toolbar"
          className="kr-parameters-actions"
          style={{ marginInlineStart: selectionWidth }}
          aria-label={t('debug.parameterTable.selectedActions')}
        >
          <span>{t('debug.parameterTable.selectedCount', { count: selected.length })}</span>
          <Button
            size="xs"
            leadingIcon={<Sparkles />}
            loading={isBusy}
            disabled={readOnly}
            onClick={() => makeValues(selected)}
          >
            {t('debug.parameterTable.generateValues')}
          </Button>
          <Button
            size="xs"
            variant="ghost"
            leadingIcon={<Trash2 />}
            disabled={readOnly}
            onClick={() => {
              // Emptying the choice first takes nothing away from the next call, since selected
              // was worked out during this render.
              setChosen(new Set())
              remove(selected)
            }}
          >
            {t('debug.parameterTable.deleteSelected')}
          </Button>
        </div>
      )}
      <table aria-rowcount={rows.length + 1} data-choosing={selected.length > 0 || undefined} {...handlers}>
        <ParametersHead
          selectionWidth={selectionWidth}
          widths={sizing.widths}
          visible={visible}
          count={named.length}
          chosenCount={selected.length}
          onChooseAll={(areChosen) => setChosen(new Set(areChosen ? named.map(({ id }) => id) : []))}
          t={t}
        />
        <tbody ref={body} style={{ '--row-height': `${rowHeight}px` } as CSSProperties}>
          {start > 0 && <tr style={{ height: start * rowHeight }} />}
          {rows.slice(start, end).map((row, place) => (
            <ParameterRowView
              key={row.id}
              row={row}
              place={start + place}
              entry={values[keys.get(row)!]}
              mode={mode}
              isChosen={chosen.has(row.id)}
              mark={markOf(start + place)}
              document={document}
              variables={variables}
              problem={props.problems?.get(keys.get(row)!)}
              readOnly={readOnly}
              showType={showType}
              showRequired={showRequired}
              showDescription={showDescription}
              showHint={showHint}
              t={rowTexts}
              actions={actions}
              choose={choose}
            />
          ))}
          {end < rows.length && <tr style={{ height: (rows.length - end) * rowHeight }} />}
        </tbody>
      </table>
      <ColumnBorders {...sizing} visible={visible} selectionWidth={selectionWidth} />
      {rows.length === 0 && <p>{t('debug.parameterTable.noParameters')}</p>}
    </div>
  )
}
