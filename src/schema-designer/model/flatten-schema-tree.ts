import { memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { percentDecoded, valueAt } from '../../openapi/json-pointer'
import { localKeys } from '../../openapi/references/local-reference'
import { asReference } from './around-reference'
import { type Dialect, dialectOf } from './dialect'
import { pathId } from './expanded-ids'
import { type ReportError, report, runGuarded } from './guard'
import type { SchemaPath } from './paths'
import { isSchema } from './sub-schemas'

/** One row of the field table. */
export interface SchemaTreeNode {
  id: string
  /** The property's name, or the place in its keyword's list: "allOf[0]". Empty for the root's own row. */
  key: string
  path: SchemaPath
  /** Of the container that the row sits in. */
  parentPath: SchemaPath
  depth: number
  kind: 'root' | 'property' | 'items'
  /** Its own schema; an empty object where a flag stands. */
  schema: JsonObject
  value: Schema
  /** What the row shows and unfolds: the target, where it refers to one. */
  resolved: JsonObject
  resolvedValue: Schema
  required: boolean
  expandable: boolean
  expanded: boolean
  refName?: string
  /** The reference is being unfolded above already. */
  recursive: boolean
  /** The place in the frame around an unfolded reference. */
  refSegment: 'head' | 'single' | 'body' | 'tail' | 'none'
  /** Belongs to what a reference points at. */
  readOnly: boolean
  sortable: boolean
  /** How its document writes schemas. */
  dialect: Dialect
}

export interface FlattenOptions {
  root: unknown
  /** What references point into; without it the root itself. */
  document?: unknown
  expanded: ReadonlySet<string>
  expandAll?: boolean
  maxRows?: number
  onError?: ReportError
}

export interface FlatSchemaTree {
  nodes: SchemaTreeNode[]
  /** There are more rows than may be shown. */
  overflow: boolean
}

export const rootRowId = '$root'
export const defaultMaxRows = 5000
const maxDepth = 128
const longestChain = 64
const lists = ['prefixItems', 'allOf', 'anyOf', 'oneOf']

export const rowLimit = (maxRows = defaultMaxRows): number =>
  Number.isFinite(maxRows) ? Math.max(1, Math.floor(maxRows)) : defaultMaxRows

/** The rows that the field table shows of a schema. Never fails. */
export const flattenSchemaTree = (options: FlattenOptions): FlatSchemaTree =>
  runGuarded('flatten', () => new Flattening(options).run(), { nodes: [], overflow: false }, options.onError)

interface Place {
  key: string
  path: SchemaPath
  parentPath: SchemaPath
  depth: number
  required?: boolean
  inReference: boolean
}

class Flattening {
  private readonly nodes: SchemaTreeNode[] = []
  private readonly limit: number
  private readonly lookupRoot: unknown
  private readonly dialect: Dialect
  private overflow = false
  /** The references that are being unfolded. */
  private readonly open: string[] = []

  constructor(private readonly options: FlattenOptions) {
    this.limit = rowLimit(options.maxRows)
    this.lookupRoot = options.document ?? options.root
    this.dialect = dialectOf(options.document)
  }

  run(): FlatSchemaTree {
    const { root } = this.options
    if (isRecord(root)) {
      const hasFields = isRecord(root.properties)
      const saysMore = 'items' in root || ['type', ...lists].some((keyword) => root[keyword])
      // A reference stays in sight when fields are added to it.
      if (root.$ref || (saysMore && !hasFields)) {
        this.add(root, { key: '', path: [], parentPath: [], depth: 0, inReference: false })
      }
      if (hasFields) this.addChildren(root, [], 0, false)
    }
    return { nodes: this.nodes, overflow: this.overflow }
  }

  private add(value: unknown, place: Place): void {
    if (!isSchema(value)) return
    if (this.nodes.length >= this.limit) {
      this.overflow = true
      return
    }
    const { key, path, parentPath, depth, required = false, inReference } = place
    const isRoot = path.length === 0
    const id = isRoot ? rootRowId : pathId(path)
    const schema = isRecord(value) ? asReference(value, this.dialect) : {}
    const reference = typeof schema.$ref === 'string' ? schema.$ref : undefined
    const recursive = reference !== undefined && this.open.includes(reference)
    const target = reference === undefined || recursive ? undefined : this.resolve(reference)
    const resolvedValue = target?.value ?? value
    const resolved = target ? (isRecord(target.value) ? target.value : {}) : schema
    // Unfolded, what the whole schema refers to would have its rows where the schema's own fields have theirs.
    const isTaken = isRoot && isRecord(schema.properties)
    const expandable = depth < maxDepth && !recursive && !isTaken && hasChildren(resolved)
    const expanded = expandable && (this.options.expandAll === true || this.options.expanded.has(id))
    const isProperty = parentPath.at(-1) === 'properties'
    let refSegment: SchemaTreeNode['refSegment'] = inReference ? 'body' : 'none'
    if (reference !== undefined) refSegment = expanded ? 'head' : 'single'

    this.nodes.push({
      id,
      key,
      path,
      parentPath,
      depth,
      kind: isRoot ? 'root' : isProperty ? 'property' : 'items',
      schema,
      value,
      resolved,
      resolvedValue,
      required,
      expandable,
      expanded,
      refName: reference === undefined ? undefined : (target?.name ?? reference.split('/').at(-1)),
      recursive,
      refSegment,
      readOnly: inReference,
      sortable: isProperty && !inReference,
      dialect: this.dialect,
    })
    if (!expanded) return
    if (reference === undefined) {
      this.addChildren(resolved, path, depth + 1, inReference)
      return
    }
    const head = this.nodes.length - 1
    this.open.push(reference)
    this.addChildren(resolved, path, depth + 1, true)
    this.open.pop()
    if (this.nodes.length - 1 > head) this.nodes.at(-1)!.refSegment = 'tail'
  }

  private addChildren(schema: JsonObject, path: SchemaPath, depth: number, inReference: boolean): void {
    const { properties, items, required } = schema
    if (isRecord(properties)) {
      const parentPath = [...path, 'properties']
      const requiredNames = new Set(Array.isArray(required) ? required : [])
      for (const name of memberNames(properties)) {
        if (this.overflow) return
        const path = parentPath.concat(name)
        this.add(properties[name], {
          key: name,
          path,
          parentPath,
          depth,
          required: requiredNames.has(name),
          inReference,
        })
      }
    }
    if (isSchema(items)) {
      this.add(items, { key: 'items', path: [...path, 'items'], parentPath: path, depth, inReference })
    }
    // Before prefixItems, a tuple was a list of items.
    for (const keyword of path.length === 0 ? ['items', ...lists] : lists) {
      const list = schema[keyword]
      if (!Array.isArray(list)) continue
      const parentPath = [...path, keyword]
      for (const [at, item] of list.entries()) {
        if (this.overflow) return
        const place = { key: `${keyword}[${at}]`, path: [...parentPath, String(at)], parentPath }
        this.add(item, { ...place, depth, inReference })
      }
    }
  }

  /** Where a chain of references ends: nothing when it leads nowhere, in a circle, or out of the document. */
  private resolve(reference: string): { value: Schema; name: string } | undefined {
    if (!isRecord(this.lookupRoot)) return undefined
    const chain = new Set<string>()
    for (let current = reference; chain.size < longestChain && !chain.has(current); ) {
      chain.add(current)
      const keys = localKeys(this.lookupRoot, current)
      const value = keys && valueAt(this.lookupRoot, keys)
      if (keys && value === undefined && percentDecoded(current) === undefined) {
        report(this.options.onError, { scope: 'resolveRef', message: `Malformed reference: ${current}` })
      }
      if (!isSchema(value)) return undefined
      if (!isRecord(value) || typeof value.$ref !== 'string') return { value, name: keys!.at(-1) ?? '' }
      current = value.$ref
    }
    return undefined
  }
}

const hasChildren = (schema: JsonObject): boolean =>
  (isRecord(schema.properties) && Object.keys(schema.properties).length > 0) ||
  isSchema(schema.items) ||
  lists.some((keyword) => Array.isArray(schema[keyword]) && schema[keyword].length > 0)
