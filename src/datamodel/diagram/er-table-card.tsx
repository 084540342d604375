/*
 * Draws one table of the diagram as a React Flow node: a header with names and badges, a list of
 * columns and a footer that counts the rest. What it shows comes ready in `data`, with the columns
 * already in the order in which they matter. The layout reserves room by `erNodeHeight`, so rows,
 * header and footer have to keep to the heights which that formula adds up.
 */
import { Handle, type Node, type NodeProps, Position } from '@xyflow/react'
import { type CSSProperties, memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Link2 } from '../../ui-kit/icons'
import { ColumnKeyIcon } from './column-key-icon'
import { type ErTableNode, erNodeHeight, shownColumns } from './er-view-model'
import { useIsFar } from './use-is-far'
import './er-table-card.css'

/**
 * React Flow picks the component by this type name, so `nodeTypes` has to register the card under
 * 'table'.
 */
export type ErDiagramNode = Node<ErTableNode, 'table'>

/** Of the name that alone is left from far away. */
const farLineHeight = 24

export const ErTableCard = memo(function ErTableCard({ data, selected }: NodeProps<ErDiagramNode>) {
  const { t } = useTranslation()
  // A table that the live database alone knows has no logical name, so its table name stands on
  // both lines. `columns` still holds every column, which is why the list below cuts it itself.
  const { table, logicalName = table, status, derived, impactedCount, hiddenColumns } = data
  // From far away the list is not rendered, but the card keeps its reserved height. `--far-lines`
  // says how many lines of a name fit there: eight columns make 194, and (194 - 6) / 24 gives 7.
  const isFar = useIsFar()
  return (
    <div
      className="kr-er-card"
      data-status={status}
      data-selected={selected || undefined}
      style={
        {
          '--far-lines': Math.floor((erNodeHeight(data.columns.length) - 6) / farLineHeight),
        } as CSSProperties
      }
    >
      <Handle type="target" position={Position.Left} isConnectable={false} />
      <header>
        <i aria-hidden="true" />
        <div title={table}>
          <strong>{breakable(logicalName)}</strong>
          <span>{table}</span>
        </div>
        {derived && (
          <b role="img" aria-label={t('database.er.derivedLink')} title={t('database.er.derivedLink')}>
            <Link2 aria-hidden="true" />
          </b>
        )}
        {impactedCount > 0 && <b title={t('database.er.impactedOpsTitle')}>{impactedCount}</b>}
      </header>
      {!isFar && (
        <ul>
          {data.columns.slice(0, shownColumns).map(({ name, kind, modeled, live, differs }) => (
            <li
              key={name}
              data-differs={differs}
              data-side={modeled && live ? 'both' : modeled ? 'model' : 'live'}
            >
              <span title={name}>{name}</span>
              <ColumnKeyIcon kind={kind} />
            </li>
          ))}
        </ul>
      )}
      {hiddenColumns > 0 && <footer>+{hiddenColumns}</footer>}
      <Handle type="source" position={Position.Right} isConnectable={false} />
    </div>
  )
})

/** Long names break where their words end. */
const breakable = (name: string) =>
  name
    .split(/(?<=_)|(?<=[a-z])(?=[A-Z])/)
    .flatMap((word, index) => (index === 0 ? [word] : [<wbr key={index} />, word]))
