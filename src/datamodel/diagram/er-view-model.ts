import { tableKey } from '../core/entities/naming'
import type {
  OrphanTable,
  ReconciledTable,
  Reconciliation,
  Relationship,
} from '../core/reconciliation/reconciliation'
import { cardWidth, placeTables } from './place-tables'

/** What the diagram shows, laid out: plain data that travels between page and worker. */
export interface ErViewModel {
  nodes: ErLayoutNode[]
  edges: ErEdge[]
}

export interface ErLayoutNode {
  /** The table's key. */
  id: string
  /** The card's corner at the top left. */
  position: { x: number; y: number }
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
}

export interface ErEdge extends Pick<Relationship, 'id' | 'enforced' | 'origin' | 'confidence'> {
  parent: string
  child: string
  childColumn: string
  parentColumn: string
}

export const shownColumns = 8

export const erNodeHeight = (columnCount: number): number =>
  34 + 20 * Math.min(columnCount, shownColumns) + (columnCount > shownColumns ? 18 : 0)

const hiddenColumns = (columns: unknown[]): number => Math.max(0, columns.length - shownColumns)

function modeledTableNode(table: ReconciledTable): ErTableNode {
  const foreignKeys = new Set(table.relationships.map(({ fromColumn }) => fromColumn))
  const composite = new Set(table.compositePrimaryKey?.map((name) => name.toLowerCase()))
  const columns = table.columns.map(({ name, modeled, live }): ErNodeColumn => {
    const isKey = modeled?.primaryKey || live?.primaryKey || composite.has(name.toLowerCase())
    const kind = foreignKeys.has(name) ? (isKey ? 'pkfk' : 'fk') : isKey ? 'pk' : 'plain'
    return { name, kind, modeled: modeled !== undefined, live: live !== undefined }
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
    columns,
    hiddenColumns: hiddenColumns(columns),
    relationshipCount: table.relationships.length,
    impactedCount: table.impactedOperations.length,
    actionableDiffCount: table.diffs.filter(({ severity }) => severity === 'actionable').length,
  }
}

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

export function buildErViewModel({ tables, orphanTables, relationships }: Reconciliation): ErViewModel {
  const nodes = new Map<string, ErTableNode>()
  for (const node of [...tables.map(modeledTableNode), ...orphanTables.map(orphanTableNode)]) {
    // Entities of one table name are one table.
    if (!nodes.has(node.id)) nodes.set(node.id, node)
  }
  const edges = new Map<string, ErEdge>()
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
  const positions = placeTables(cards, [...edges.values()])
  return {
    nodes: cards.map(({ id, height }) => ({
      id,
      position: positions.get(id)!,
      width: cardWidth,
      height,
      data: nodes.get(id)!,
    })),
    edges: [...edges.values()],
  }
}
