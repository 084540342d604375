import { tableKey } from '../core/entities/naming'
import type {
  OrphanTable,
  ReconciledTable,
  Reconciliation,
  Relationship,
} from '../core/reconciliation/reconciliation'
import { cardWidth, type Position } from './measures'
import { placeTables } from './place-tables'
import { routeLines } from './route-lines'

/** What the diagram shows, laid out: plain data that travels between page and worker. */
export interface ErViewModel {
  nodes: ErLayoutNode[]
  edges: ErEdge[]
}

export interface ErLayoutNode {
  /** The table's key. */
  id: string
  /** The card's corner at the top left. */
  position: Position
  width: number
  height: number
  data: ErTableNode
}

export type ErTableStatus = ReconciledTable['status'] | 'extra'

export interface ErTableNode extends Record<string, unknown> {
  id: string
  table: string
  /** Unless only the live database knows the table, as with `entityId`. */
  logicalName?: string
  entityId?: string
  status: ErTableStatus
  modeled: boolean
  live: boolean
  /** A link table that lists of references made. */
  derived: boolean
  columns: ErNodeColumn[]
  hiddenColumns: number
  relationshipCount: number
  impactedCount: number
  actionableDiffCount: number
}

export interface ErNodeColumn {
  name: string
  kind: 'pk' | 'fk' | 'pkfk' | 'plain'
  modeled: boolean
  live: boolean
  /** The database has it otherwise than the model. */
  differs?: boolean
}

export interface ErEdge extends Pick<Relationship, 'id' | 'enforced' | 'origin' | 'confidence'> {
  parent: string
  child: string
  childColumn: string
  parentColumn: string
  /** Only the number of columns that are left out stands where it ends. */
  isEndHidden: boolean
  /** Its way around the cards. */
  points: Position[]
}

export const shownColumns = 8

export const erNodeHeight = (columnCount: number): number =>
  34 + 20 * Math.min(columnCount, shownColumns) + (columnCount > shownColumns ? 18 : 0)

const hiddenColumns = (columns: unknown[]): number => Math.max(0, columns.length - shownColumns)

function modeledTableNode(table: ReconciledTable): ErTableNode {
  const foreignKeys = new Set(table.relationships.map(({ fromColumn }) => fromColumn))
  const composite = new Set(table.compositePrimaryKey?.map((name) => name.toLowerCase()))
  const differing = new Set(
    table.diffs.flatMap((diff) => (diff.severity !== 'info' && 'column' in diff ? diff.column : [])),
  )
  const columns = table.columns.map(({ name, modeled, live }): ErNodeColumn => {
    const isKey = modeled?.primaryKey || live?.primaryKey || composite.has(name.toLowerCase())
    const kind = foreignKeys.has(name) ? (isKey ? 'pkfk' : 'fk') : isKey ? 'pk' : 'plain'
    const differs = table.status === 'drift' && differing.has(name)
    return {
      name,
      kind,
      modeled: modeled !== undefined,
      live: live !== undefined,
      ...(differs && { differs }),
    }
  })
  return {
    id: tableKey(table.table),
    table: table.table,
    logicalName: table.logicalName,
    entityId: table.entityId,
    status: table.status,
    modeled: true,
    live: table.live,
    derived: table.source === 'junction',
    columns: columns.toSorted((a, b) => importance(b) - importance(a)),
    hiddenColumns: hiddenColumns(columns),
    relationshipCount: table.relationships.length,
    impactedCount: table.impactedOperations.length,
    actionableDiffCount: table.diffs.filter(({ severity }) => severity === 'actionable').length,
  }
}

/** Only the first columns are shown: keys, then what differs, then what leads to other tables. */
const importance = ({ kind, differs }: ErNodeColumn): number =>
  kind.startsWith('pk') ? 3 : differs ? 2 : kind === 'fk' ? 1 : 0

const orphanTableNode = ({ table, columns }: OrphanTable): ErTableNode => ({
  id: tableKey(table),
  table,
  status: 'extra',
  modeled: false,
  live: true,
  derived: false,
  columns: columns.map(({ name, isPrimaryKey }) => ({
    name,
    kind: isPrimaryKey ? 'pk' : 'plain',
    modeled: false,
    live: true,
  })),
  hiddenColumns: hiddenColumns(columns),
  relationshipCount: 0,
  impactedCount: 0,
  actionableDiffCount: 0,
})

/** `shape` is the width by the height of the place that will show it. */
export function buildErViewModel(
  { tables, orphanTables, relationships }: Reconciliation,
  shape?: number,
): ErViewModel {
  const nodes = new Map<string, ErTableNode>()
  for (const node of [...tables.map(modeledTableNode), ...orphanTables.map(orphanTableNode)]) {
    // Entities of one table name are one table.
    if (!nodes.has(node.id)) nodes.set(node.id, node)
  }
  const edges = new Map<string, Omit<ErEdge, 'points' | 'isEndHidden'>>()
  for (const {
    id,
    fromTable,
    fromColumn,
    toTable,
    toColumn,
    enforced,
    origin,
    confidence,
  } of relationships) {
    const child = tableKey(fromTable)
    const parent = tableKey(toTable)
    if (child === parent || !nodes.has(child) || !nodes.has(parent) || edges.has(id)) continue
    const columns = { childColumn: fromColumn, parentColumn: toColumn }
    edges.set(id, { id, parent, child, ...columns, enforced, origin, confidence })
  }

  const cards = [...nodes.values()].map(({ id, columns }) => ({ id, height: erNodeHeight(columns.length) }))
  const positions = placeTables(cards, [...edges.values()], shape)
  const placed = cards.map(({ id, height }) => ({ id, position: positions.get(id)!, height }))
  const lines = [...edges.values()].map(({ id, parent, child, parentColumn, childColumn }) => ({
    id,
    parent,
    child,
    parentY: rowHeight(nodes.get(parent)!, parentColumn),
    childY: rowHeight(nodes.get(child)!, childColumn),
  }))
  const routes = routeLines(placed, lines)
  return {
    nodes: placed.map((card) => ({ ...card, width: cardWidth, data: nodes.get(card.id)! })),
    edges: [...edges.values()].map((edge) => ({
      ...edge,
      isEndHidden: rowOf(nodes.get(edge.child)!, edge.childColumn) >= shownColumns,
      points: routes.get(edge.id)!,
    })),
  }
}

const rowOf = ({ columns }: ErTableNode, name: string): number =>
  columns.findIndex((column) => column.name.toLowerCase() === name.toLowerCase())

/** The middle of a column's row; that of a hidden one is the line which counts them. */
function rowHeight(node: ErTableNode, name: string): number {
  const row = rowOf(node, name)
  if (row < 0) return 16
  return row < shownColumns ? 34 + 20 * row + 10 : erNodeHeight(node.columns.length) - 9
}
