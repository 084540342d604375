/*
 * Turns a JSON text into a checked relational design, and such a design into entities of the data
 * model. Validation stops at once when the outer shape is wrong; after that it collects faults in
 * one shared list while it reads table by table. References are settled in a second pass, because
 * a table may point to one further down. Only then are the collected faults thrown together. The
 * conversion to entities checks nothing itself and relies on names and references that have passed
 * validation.
 */
import { isRecord, isText, type JsonObject } from '../../../base/record'
import type { CompositeIndex, DataModelEntity } from '../entities/entity'

/** A relational design as the assistant proposes it and people edit it. */
export interface DatabaseDesign {
  version: 1
  summary: string
  /**
   * Validation appends a note for each surrogate key that it adds.
   */
  assumptions: string[]
  tables: DesignTable[]
}

export interface DesignTable {
  name: string
  description: string
  columns: DesignColumn[]
  indexes: DesignIndex[]
}

export interface DesignColumn {
  name: string
  type: (typeof columnTypes)[number]
  /**
   * An integer that comes without one is given 'int64' on reading.
   */
  format?: string
  maxLength?: number
  /**
   * True for exactly one column of a table that has passed validation.
   */
  primaryKey: boolean
  nullable: boolean
  unique: boolean
  /** The table that it points to. */
  references?: string
  description: string
}

export interface DesignIndex {
  columns: string[]
  unique: boolean
}

/** A name that can't stand; screens have texts of their own for these. */
export class DesignValidationError extends Error {
  override name = 'DesignValidationError'
  constructor(
    readonly code: 'invalidTable' | 'invalidColumn',
    readonly values: Record<string, string>,
    message: string,
  ) {
    super(message)
  }
}

const longestText = 1_000_000
/**
 * One letter or underscore and up to 47 more word characters make 48 at most. '2nd' fails on its
 * first character.
 */
const namePattern = /^[a-z_]\w{0,47}$/i
export const columnTypes = ['string', 'integer', 'number', 'boolean', 'object', 'array'] as const
export const columnFormats: readonly string[] = [
  ...['int64', 'int32', 'uuid', 'date', 'time', 'date-time'],
  ...['float', 'double', 'email', 'uri', 'binary', 'byte'],
]

/**
 * The assertion type narrows the value for the code after the call, which can then use it without
 * a cast.
 */
function demand(condition: unknown, message: string): asserts condition {
  if (!condition) throw new Error(message)
}

const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'
/**
 * Makes a given name printable for messages even when it is no text: 7 becomes '7', null an empty
 * text.
 */
const nameText = (value: unknown): string => (value === undefined || value === null ? '' : String(value))
/**
 * `taken` must hold names in lower case; then 'Users' is refused once 'users' is there.
 */
const isNewName = (name: unknown, taken: ReadonlySet<string>): name is string =>
  isText(name) && namePattern.test(name) && !taken.has(name.toLowerCase())

/** Goes on after a fault: whoever has to mend a design wants to know all of them. */
function attempt<Value>(faults: Error[], read: () => Value): Value | undefined {
  try {
    return read()
  } catch (error) {
    // The caller gets undefined, which the `flatMap` calls turn into no entry at all.
    faults.push(error as Error)
  }
}

const mostFaults = 50

/** Screens word the first one themselves. */
function throwAll(faults: readonly Error[]): void {
  const [first] = faults
  if (!first) return
  // With 53 faults, 50 messages are listed, followed by 'And 3 more.' A column's message may
  // itself span several lines.
  const others = faults.length - mostFaults
  const lines = faults.slice(0, mostFaults).map(({ message }) => message)
  // Rewriting the first error rather than making a new one keeps its class, code and values.
  first.message = [...lines, ...(others > 0 ? [`And ${others} more.`] : [])].join('\n')
  throw first
}

/** Reads a design, fills what may be left out, and fails on whatever can't become sound tables. */
export function validateDatabaseDesign(text: string): DatabaseDesign {
  demand(text.length <= longestText, 'Database design is too large.')
  // A reply may stand in a Markdown fence.
  const design: unknown = JSON.parse(
    text
      .trim()
      .replace(/^```(?:json)?/i, '')
      .replace(/```$/, ''),
  )
  // JSON that is no object is treated as an empty one and fails on the next line.
  const { version, summary, assumptions, tables } = isRecord(design) ? design : {}
  demand(version === 1 && isText(summary), 'Expected version: 1 and a summary.')
  demand(Array.isArray(assumptions) && assumptions.every(isText), 'Expected assumptions.')
  demand(Array.isArray(tables) && tables.length >= 1 && tables.length <= 100, 'Expected 1–100 tables.')

  // Searches the raw input, because tables further down have not been read yet. Both 'users' and
  // 'users.id' count as pointing to `users`.
  const isReferenced = (name: string) =>
    tables.some(
      (table) =>
        isRecord(table) &&
        Array.isArray(table.columns) &&
        table.columns.some(
          (column) =>
            isRecord(column) &&
            isText(column.references) &&
            (column.references === name || column.references.startsWith(`${name}.`)),
        ),
    )
  const notes = [...assumptions]
  const taken = new Set<string>()
  const faults: Error[] = []
  const read = tables.flatMap((table): DesignTable | [] => {
    const { name: given, ...rest } = isRecord(table) ? table : {}
    const name = nameText(given)
    // A bad name is noted and reading goes on, so that faults in the columns are told as well.
    if (!isNewName(given, taken)) {
      const message = `Invalid or duplicate table: ${name}`
      faults.push(new DesignValidationError('invalidTable', { name }, message))
    }
    taken.add(name.toLowerCase())
    return (
      attempt(faults, () => readTable(name, rest, isReferenced, (note) => notes.push(note), faults)) ?? []
    )
  })
  // Has to wait until all tables are read, keys added to joining tables included.
  for (const table of read) {
    for (const column of table.columns) attempt(faults, () => settleReference(table, column, read))
  }
  throwAll(faults)
  return { version: 1, summary, assumptions: notes, tables: read }
}

/**
 * Without a description or a proper list of columns the whole table is given up. Faults in single
 * columns and indexes go to `faults`, and the rest is still read.
 */
function readTable(
  name: string,
  { description, columns: given, indexes }: JsonObject,
  isReferenced: (name: string) => boolean,
  assume: (note: string) => void,
  faults: Error[],
): DesignTable {
  demand(isText(description), `${name}: explain the persistence purpose.`)
  demand(Array.isArray(given) && given.length >= 1 && given.length <= 150, `${name}: expected 1–150 columns.`)
  const taken = new Set<string>()
  const columns = given.flatMap((column) => {
    const read = attempt(faults, () => readColumn(name, column, taken))
    // Only a column that was read reserves its name.
    if (read) taken.add(read.name.toLowerCase())
    return read ?? []
  })
  const table = { name, description, columns, indexes: indexes ?? [] }
  // What a column that can't be read was for, nobody knows.
  const isWhole = columns.length === given.length
  // A table that others point to keeps its keys as given, since a new key would change what those
  // references mean.
  if (isWhole && Array.isArray(table.indexes) && !isReferenced(name))
    addSurrogateKey(table as DesignTable, assume)
  // Noted rather than thrown, so that the indexes are still looked at. The count is skipped when a
  // column failed, as that one may have been the key.
  attempt(faults, () =>
    demand(
      !isWhole || table.columns.filter(({ primaryKey }) => primaryKey).length === 1,
      `${name}: exactly one primary key required. For junctions use a surrogate key and a unique composite index.`,
    ),
  )
  demand(Array.isArray(table.indexes) && table.indexes.length <= 30, `${name}: indexes array required.`)
  // After a failed column the raw ones are used, so that an index over it is not reported too.
  // Otherwise `columns` already contains a surrogate key, which was inserted in place.
  const known = isWhole ? columns : given.filter(isRecord)
  return {
    ...table,
    indexes: table.indexes.flatMap((index) => attempt(faults, () => readIndex(name, known, index)) ?? []),
  }
}

/**
 * A column without a usable name is refused at once, as the other messages need the name to say
 * where they belong. The remaining checks are gathered and thrown together.
 */
function readColumn(table: string, column: unknown, taken: ReadonlySet<string>): DesignColumn {
  if (!isRecord(column)) {
    throw new DesignValidationError(
      'invalidColumn',
      { table, name: '' },
      `${table}: expected a column object.`,
    )
  }
  const { name, description, references } = column
  // A type 'uuid' without a format becomes type 'string' with format 'uuid'. With a format beside
  // it the type stays as it is and is refused.
  const isFormatAsType =
    isText(column.type) && ['date-time', 'date', 'time', 'uuid'].includes(column.type) && !column.format
  const type = isFormatAsType ? 'string' : column.type
  const format = isFormatAsType ? column.type : (column.format ?? (type === 'integer' ? 'int64' : undefined))
  // Null counts as left out, here and for the flags below.
  const maxLength = column.maxLength ?? undefined
  const primaryKey = column.primaryKey ?? false
  // Columns may be null unless they are the key or say otherwise.
  const nullable = column.nullable ?? !primaryKey
  const unique = column.unique ?? false

  if (!isNewName(name, taken)) {
    const given = nameText(name)
    const message = `${table}: invalid or duplicate column ${given}.`
    throw new DesignValidationError('invalidColumn', { table, name: given }, message)
  }
  const place = `${table}.${name}`
  const isLength = (length: unknown, most: number): length is number =>
    Number.isInteger(length) && Number(length) >= 1 && Number(length) <= most
  // A missing length passes; a given one must lie between 1 and 255.
  const isBounded =
    type !== 'object' &&
    type !== 'array' &&
    format !== 'binary' &&
    format !== 'byte' &&
    (maxLength === undefined || isLength(maxLength, 255))
  const faults: string[] = []
  const check = (isSound: boolean, message: string) => {
    if (!isSound) faults.push(message)
  }
  const isType = columnTypes.some((each) => each === type)
  check(isType, `${place}: unsupported type.`)
  check(
    isFlag(primaryKey) && isFlag(nullable) && isFlag(unique),
    `${place}: explicit key, nullable and unique flags required.`,
  )
  check(isText(description), `${place}: description required.`)
  check(
    format === undefined || columnFormats.some((each) => each === format),
    `${place}: unsupported format.`,
  )
  // Skipped when the type is unknown, as are the two key checks below: that fault has been told
  // already.
  check(
    !isType || maxLength === undefined || (type === 'string' && isLength(maxLength, 16_000)),
    `${place}: invalid length.`,
  )
  check(
    !primaryKey || type !== 'integer' || format === 'int64',
    `${table}: integer primary keys must use int64 (BIGINT identity).`,
  )
  check(
    !isType || !primaryKey || (!nullable && (type === 'integer' || type === 'string')),
    `${table}: primary key must be non-null integer or string.`,
  )
  check(
    !isType || !(primaryKey || unique) || isBounded,
    `${place}: indexed key must be a bounded scalar (maximum 255 characters).`,
  )
  // The mere presence of such a property is refused, even with the value null.
  check(
    !('defaultValue' in column) && !('default' in column),
    `${place}: SQL defaults are not supported; describe application defaults instead.`,
  )
  demand(faults.length === 0, faults.join('\n'))
  // The casts rest on the checks above, except for `references`, which `settleReference` examines
  // later. Format, length and reference are left out when not given, rather than set to undefined.
  return {
    name,
    type: type as DesignColumn['type'],
    ...(format !== undefined && { format: format as string }),
    ...(maxLength !== undefined && { maxLength: maxLength as number }),
    primaryKey: primaryKey as boolean,
    nullable: nullable as boolean,
    unique: unique as boolean,
    // Its target is looked up when all tables are known.
    ...(references !== undefined && references !== null && { references: references as string }),
    description: description as string,
  }
}

/** A table that joins others by their keys gets a key of its own; that pairs are unique stays said. */
function addSurrogateKey(table: DesignTable, assume: (note: string) => void): void {
  const { name, columns, indexes } = table
  const keys = columns.filter(({ primaryKey }) => primaryKey).map((column) => column.name)
  const pairIndex = indexes.find(
    (index) => isRecord(index) && index.unique && Array.isArray(index.columns) && index.columns.length > 1,
  )
  // Two or more key columns form the pair. Without any key, the first unique index over several
  // columns provides it. A table with exactly one key needs nothing.
  const pair = keys.length > 1 ? keys : keys.length === 0 ? pairIndex?.columns : undefined
  const isReference = (key: string) =>
    columns.some((column) => column.name === key && isText(column.references) && !column.nullable)
  // Leaves the table alone unless each column of the pair occurs once and is a reference that
  // can't be null. A table with 150 columns has no room for another.
  if (!pair || new Set(pair).size < pair.length || !pair.every(isReference) || columns.length >= 150) return

  const isTaken = (wanted: string) => columns.some((column) => column.name.toLowerCase() === wanted)
  let key = 'id'
  // If `id` is taken, 'junction_id_1' is tried, then 'junction_id_2', and so on.
  for (let count = 1; isTaken(key); count++) key = `junction_id_${count}`
  // Has to come before the new key is inserted, which must be the only one.
  for (const column of columns) column.primaryKey = false
  columns.unshift({
    name: key,
    type: 'integer',
    format: 'int64',
    primaryKey: true,
    nullable: false,
    unique: false,
    description: 'Inferred surrogate key; original junction uniqueness is preserved.',
  })
  // Equal length and every column of the pair contained mean the same set, as the pair has no
  // duplicates. So (b, a) keeps (a, b) unique, while (a, b, c) does not.
  const isKept = indexes.some(
    (index) =>
      isRecord(index) &&
      index.unique &&
      Array.isArray(index.columns) &&
      index.columns.length === pair.length &&
      pair.every((column) => index.columns.includes(column)),
  )
  if (!isKept) indexes.push({ columns: pair, unique: true })
  assume(`${name}: added surrogate key ${key}; preserved unique pair (${pair.join(', ')}).`)
}

function readIndex(
  name: string,
  columns: readonly { name?: unknown; type?: unknown }[],
  index: unknown,
): DesignIndex {
  // An entry that is no object has no names and fails as one with unknown columns.
  const { columns: names, unique } = isRecord(index) ? index : {}
  const known = new Map(columns.map((column) => [column.name, column]))
  demand(
    Array.isArray(names) &&
      names.length > 0 &&
      new Set(names).size === names.length &&
      names.every((column) => known.has(column)),
    `${name}: index references unknown columns.`,
  )
  // Not filled in when missing, unlike the flag of a column.
  demand(isFlag(unique), `${name}: explicit index uniqueness required.`)
  // The look-up can't miss, since all names were found in `known` above.
  const isJson = (column: unknown) => ['object', 'array'].includes(String(known.get(column)!.type))
  demand(!names.some(isJson), `${name}: JSON columns cannot be indexed directly.`)
  return { columns: names, unique }
}

/**
 * Changes the column in place: 'users.id' is shortened to 'users'.
 */
function settleReference({ name }: DesignTable, column: DesignColumn, tables: DesignTable[]): void {
  if (column.references === undefined) return
  const keyOf = (table: DesignTable | undefined) => table?.columns.find(({ primaryKey }) => primaryKey)
  const find = (wanted: string) => tables.find((table) => table.name === wanted)
  const [table = '', key, ...more] = String(column.references).split('.')
  // Shortened only when the part after the dot is the key of that table. 'users.email' stays whole
  // and is then reported as an unknown table, since table names contain no dots.
  if (key !== undefined && more.length === 0 && keyOf(find(table))?.name === key) column.references = table

  const place = `${name}.${column.name}`
  // Compares the exact spelling, and only tables that could be read are among `tables`.
  const target = find(column.references)
  demand(target, `${place}: unknown referenced table ${column.references}.`)
  const targetKey = keyOf(target)
  // It has a fault of its own then.
  if (!targetKey) return
  // Two missing values count as equal, so a string key without a length needs a reference without
  // one.
  demand(
    column.type === targetKey.type &&
      column.format === targetKey.format &&
      column.maxLength === targetKey.maxLength,
    `${place}: foreign key type/format/length must match ${target.name}.${targetKey.name}.`,
  )
}

/**
 * Ids are made from names, so a reference to 'users' becomes 'design:users' without a look-up, and
 * renaming a table changes its id.
 */
export const designToEntities = ({ tables }: DatabaseDesign): DataModelEntity[] =>
  tables.map((table) => ({
    id: `design:${table.name}`,
    name: table.name,
    tableName: table.name,
    source: 'schema',
    description: table.description,
    columns: table.columns.map(({ name, type, references, ...column }) => ({
      ...column,
      name,
      columnName: name,
      jsonType: type,
      ...(references !== undefined && { refEntityId: `design:${references}` }),
    })),
    compositeIndexes: ownIndexes(table),
  }))

/** Without those that the table has anyway, for its key, its unique columns and its references. */
function ownIndexes({ columns, indexes }: DesignTable): CompositeIndex[] {
  const own = new Map<string, CompositeIndex>()
  for (const index of indexes) {
    // An index over several columns leaves `column` undefined and skips the test below.
    const [column] = index.columns.length === 1 ? columns.filter(({ name }) => name === index.columns[0]) : []
    // A unique index over a reference stays, because the reference alone does not make its values
    // unique.
    if (column && (column.primaryKey || column.unique || (!index.unique && column.references))) continue
    // Uniqueness and column order are part of the key: (a, b) and (b, a) both stay, and of exact
    // repeats the first is kept.
    const key = JSON.stringify([index.unique, index.columns])
    if (!own.has(key)) own.set(key, { ...index, reason: 'junction' })
  }
  return [...own.values()]
}
