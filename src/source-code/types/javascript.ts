import type { JsonObject } from '../../base/record'
import type { Expression, Field, Mark } from '../code'
import { isVague } from '../program/vague'
import {
  anyObject,
  anything,
  argumentOf,
  binary,
  boolean,
  described,
  each,
  format,
  integer,
  limits,
  markOf,
  number,
  plain,
  string,
} from './basics'
import { withSent } from './given'
import type { TypeRules } from './rules'

const first = (mark: Mark) => plain(mark.args[0]?.value)
const second = (mark: Mark) => plain(mark.args[1]?.value)
const many = (schema: JsonObject) => (mark: Mark) =>
  mark.args.some(({ value }) => value.is === 'object' && /"each"/.test(JSON.stringify(value)))
    ? undefined
    : schema

/** Marks that check or describe a field of a class. */
const known: Record<string, (mark: Mark) => JsonObject | undefined> = {
  IsEmail: many(format('email')),
  IsUUID: many(format('uuid')),
  IsUrl: many(format('uri')),
  IsDateString: many(format('date-time')),
  IsISO8601: many(format('date-time')),
  IsInt: many(integer),
  IsBoolean: many(boolean),
  Min: (mark) => ({ minimum: first(mark) }),
  Max: (mark) => ({ maximum: first(mark) }),
  IsPositive: () => ({ exclusiveMinimum: 0 }),
  MinLength: (mark) => ({ minLength: first(mark) }),
  MaxLength: (mark) => ({ maxLength: first(mark) }),
  Length: (mark) => ({ minLength: first(mark), maxLength: second(mark) }),
  IsNotEmpty: () => undefined,
  IsIn: choicesIn,
  Equals: (mark) => ({ const: first(mark) }),
  ArrayMinSize: (mark) => ({ minItems: first(mark) }),
  ArrayMaxSize: (mark) => ({ maxItems: first(mark) }),
  ApiProperty: about,
  ApiPropertyOptional: about,
  ...each('CreateDateColumn UpdateDateColumn DeleteDateColumn', () => format('date-time')),
}

/** `@IsIn(['red', 'blue'])` */
function choicesIn(mark: Mark): JsonObject | undefined {
  const [list] = mark.args
  const values = list?.value.is === 'list' ? list.value.items.map(plain) : []
  return values.length > 0 && !values.includes(undefined) ? many({ enum: values })(mark) : undefined
}

/** These check a field, and refuse it where it isn't there. */
export const checks =
  /^(?:Is(?!Optional)[A-Z]\w*|Min|Max|MinLength|MaxLength|Length|Matches|Contains|Array\w+|ValidateNested)$/

/** `@Expose({ name: 'first_name' }) firstName` */
export const exposedName = (field: { marks: readonly Mark[] }): string | undefined => {
  const said = markOf(field, 'Expose')?.args[0]?.value
  const name = said?.is === 'object' && said.entries.find(({ key }) => plain(key) === 'name')?.value
  const known = plain(name || undefined)
  return typeof known === 'string' ? known : undefined
}
const isOfGroup = (field: Field): boolean =>
  /"groups"/.test(JSON.stringify(markOf(field, 'Expose')?.args ?? ''))

/** `@ValidateIf((order) => order.isPaid)`: but one that only lets null pass refuses what isn't there. */
function isConditional(field: Field): boolean {
  const test = markOf(field, 'ValidateIf')?.args[0]?.value
  if (test?.is !== 'function') return test !== undefined
  const [whole] = test.code.parameters
  const body = JSON.stringify(test.code.body)
  return (whole !== undefined && body.includes(`"${whole.name}"`)) || !body.includes('"value":null')
}

/** `@Transform(({ value }) => value.name) owner: User` shows something else than its type says. */
const showsPart = (field: Field): boolean => {
  const change = markOf(field, 'Transform')?.args[0]?.value
  const [last] = change?.is === 'function' ? change.code.body : []
  return last?.is === 'return' && last.value?.is === 'member'
}

function about(mark: Mark): JsonObject {
  const said = mark.args[0]?.value
  if (said?.is !== 'object') return {}
  const entries = said.entries.flatMap(({ key, value }) => {
    const name = plain(key)
    const found = plain(value)
    return typeof name === 'string' &&
      found !== undefined &&
      /^(?:description|example|default|format|min|max)/.test(name)
      ? [[name, found] as const]
      : []
  })
  return Object.fromEntries(entries)
}

/** Whether options say this: `{ nullable: true }` */
const says = (options: Expression | undefined, name: string, what: boolean): boolean =>
  options?.is === 'object' &&
  options.entries.some(({ key, value }) => plain(key) === name && plain(value) === what)

/** Marks of fields that hold rows of other tables, as TypeORM and Sequelize call them. */
export const isRelation =
  /^(?:OneToMany|ManyToOne|OneToOne|ManyToMany|HasMany|HasOne|BelongsTo|BelongsToMany)$/

/** A related row that isn't there is null, whatever the type says: `@OneToOne(() => Settings) settings?: Settings`. */
const mayFindNone = (field: Field, relation: Mark | undefined): boolean =>
  relation !== undefined &&
  /ToOne$|^(?:HasOne|BelongsTo)$/.test(relation.name) &&
  (field.optional === true ||
    relation.args.some(({ value }) => says(value, 'nullable', true)) ||
    (relation.name === 'OneToOne' && !markOf(field, 'JoinColumn')))

/** `class User extends BaseEntity` of a store, `interface Post extends Document` */
export const addsNoData = /(?:^|\.)(?:BaseEntity|Model|Document|Object|EventEmitter)$/

/** `@OneToOne(() => Seat) seats: Seat[]` is one row, whatever its type says. */
export const withOneRow = (field: Field): Field =>
  field.type?.is === 'list' && markOf(field, 'OneToOne', 'ManyToOne')
    ? { ...field, type: field.type.of }
    : field

/** Databases hand these over as texts, so that no digit is lost: `@Column('decimal') price: number` */
const isExact = /"(?:decimal|numeric|dec|fixed|bigint|int8|money)"/i
const isLong = /"(?:bigint|int8)"/i

function writtenAsText(field: Field, column: Mark | undefined): boolean {
  const said = JSON.stringify(column?.args ?? '')
  return (
    field.type?.is === 'named' &&
    field.type.name === 'number' &&
    isExact.test(said) &&
    !said.includes('"transformer"')
  )
}

export const javascriptTypes: TypeRules = {
  writer: { method: 'toJSON' },
  basics: {
    ...each('string String', string),
    ...each('number Number', number),
    ...each('boolean Boolean', boolean),
    bigint: integer,
    ...each('object Object', anyObject),
    Date: format('date-time'),
    ...each(
      'Buffer Blob File ReadableStream Uint8Array ArrayBuffer Express.Multer.File StreamableFile',
      binary,
    ),
    ...each('ObjectId Types.ObjectId mongoose.Types.ObjectId', string),
    null: { type: 'null' },
  },
  holds: {
    ...each(
      'Promise PromiseLike Relation Observable Awaited Readonly Required NonNullable HydratedDocument WithId infer input output TypeOf Static InferType InferOutput InferInput Infer InferSelectModel InferInsertModel Selectable Insertable Updateable ColumnType',
      'itself',
    ),
    ...each('Array ReadonlyArray Set Iterable AsyncIterable AsyncGenerator Generator', 'list'),
    ...each('Record Map', 'map'),
  },
  // `@Expose() get fullName(): string`
  written: ({ fields, methods }) => [
    ...fields.map(withOneRow),
    ...methods
      .filter((one) => one.parameters.length === 0 && markOf(one, 'Expose'))
      .map(({ name, marks, returns, doc }) => ({
        name,
        marks,
        ...(returns && { type: returns }),
        ...(doc && { doc }),
      })),
  ],
  property(field, owner) {
    const exposed = markOf(field, 'Expose')
    // `@Exclude() class User` shows what says so itself.
    if (markOf(owner, 'Exclude') && !exposed) return undefined
    const excluded = markOf(field, 'Exclude')
    // One way only: `@Exclude({ toPlainOnly: true }) password`
    const isWriteOnly = says(excluded?.args[0]?.value, 'toPlainOnly', true)
    // `@Equals(undefined) salt?: string`: no request may bring it.
    const isRefused = /"undefined"/.test(JSON.stringify(markOf(field, 'Equals')?.args ?? ''))
    const isReadOnly = isRefused || says(excluded?.args[0]?.value, 'toClassOnly', true)
    if (field.fixed || field.hidden || (excluded && !isWriteOnly && !isReadOnly)) return undefined
    // `{ status: 'failed'; data?: never }`
    if (field.type?.is === 'named' && field.type.name === 'never') return undefined
    // A method that is written as a field is no data.
    if (!field.type && field.value?.is === 'function') return undefined
    const optional = markOf(field, 'IsOptional', 'ApiPropertyOptional')
    const said = argumentOf(markOf(field, 'ApiProperty'))
    const saysNot = says(said, 'required', false)
    // A store loads related rows only on request.
    const isApart = field.marks.find(({ name }) => isRelation.test(name))
    // `@DateColumn({ nullable: true })`: programs make decorators of their own that hand on the options.
    const kept = field.marks.find(({ name }) => /^Prop$|Column$/.test(name))
    const column = kept?.args.find(({ value }) => value.is === 'object')?.value
    // Queries leave out such a column unless they select it by name.
    if (says(column, 'select', false)) return undefined
    // `@Column({ type: DataType.STRING, allowNull: true })`
    const isNullable =
      says(column, 'nullable', true) ||
      says(column, 'allowNull', true) ||
      says(said, 'nullable', true) ||
      kept?.name === 'DeleteDateColumn' ||
      mayFindNone(field, isApart)
    // `@Column({ type: 'jsonb' }) settings: any`
    const isData = /"(?:simple-)?jsonb?"/.test(JSON.stringify(markOf(field, 'Column')?.args ?? ''))
    // No column keeps it: `@Entity() class Post { isMine: boolean }`
    const isBeside =
      field.marks.length === 0 &&
      owner.marks.some(({ name }) => name === 'Entity') &&
      !owner.methods.some(({ marks }) => marks.some(({ name }) => name === 'AfterLoad'))
    const isOptional = (field.optional && !isNullable) || isBeside
    // `class Page { size = 20 }`: an object has it, whether a request brings it or not.
    const isSet = field.value !== undefined && owner.sort === 'class' && !isApart && !saysNot && !isBeside
    const isChecked =
      field.optional &&
      !optional &&
      !isConditional(field) &&
      field.marks.some(({ name }) => checks.test(name))
    // It is or was a row, where what isn't there is null: `@AutoMap() note?: string`, `@Table() … @Column note?: string`
    const isOfRow =
      field.optional && (markOf(field, 'AutoMap') ?? (kept && markOf(owner, 'Table'))) !== undefined
    return {
      name: exposedName(field) ?? field.name,
      isNullable: isNullable || (isOfRow && 'answered'),
      ...(isApart && { isRelated: !isApart.args.some(({ value }) => says(value, 'eager', true)) }),
      ...(writtenAsText(field, kept) && {
        instead: withSent(string, number),
        isLong: isLong.test(JSON.stringify(kept?.args)),
      }),
      ...(showsPart(field) && { instead: { 'x-discovery-incomplete': ['type'] } }),
      ...(isData && field.type && isVague(field.type) && { instead: anything }),
      isGiven: isSet,
      required:
        isChecked ||
        isSet ||
        !(isOptional || optional || isApart || saysNot || isConditional(field) || isOfGroup(field)),
      schema: {
        ...described(field.doc),
        ...limits(field, known),
        ...(isWriteOnly && { writeOnly: true }),
        ...(isReadOnly && { readOnly: true }),
      },
    }
  },
  choice: ({ value }) => {
    const found = plain(value)
    return typeof found === 'string' || typeof found === 'number' ? found : undefined
  },
}
