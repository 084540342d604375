/*
 * Answers calls of TypeORM with values that tell which entity comes back and what comes along with
 * it. One table of methods, built by methodsFor from a function that finds the entity, serves
 * entity classes, repositories and, once the class is taken off the arguments, managers. A query
 * builder is an outside value whose data holds a Query: steps give a new one with changed data,
 * and the methods that fetch turn it into rows. An undefined row means that what comes along can't
 * be told.
 */
import type { JsonObject } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  instanceOf,
  isFalse,
  isTrue,
  list,
  oneOf,
  outside,
  plainTextOf,
  type Row,
  shaped,
  unknown,
  type Value,
} from '../program/values'
import { anything, boolean, each, integer } from '../types/basics'
import { entityOfType, holdsPart, keeping } from './script-stores'

// TypeORM: a repository says which entity it has, and each question which columns and relations of it come along.

const repository = 'typeorm.Repository'
const query = 'typeorm.Query'

/**
 * A type argument of the repository goes first; without one, the class counts that repositoryFor
 * or managed has put into `data`.
 */
const entityOfTypes = ({ self, tracer }: Call): Value => {
  const one = oneOf(self)
  const typed = one.is === 'outside' ? one.types?.[0] : undefined
  const data = one.is === 'outside' ? (one.data as Value | undefined) : undefined
  return typed ? tracer.instance(typed) : data?.is === 'type' ? instanceOf(data) : unknown
}

// ---- What a question asks for

const bare: Row = { related: new Map() }

/** The same with a relation of it, also further away: `'posts.comments'`. */
function withRelation(row: Row, [first, ...rest]: readonly string[], inner = bare): Row {
  if (first === undefined) return inner
  const known = row.related.get(first) ?? bare
  // What is known of the relation is passed on as `inner`, so a path that ends there keeps it.
  // After `'posts'`, `'posts.comments'` adds comments below posts, and the other way round
  // `'posts'` doesn't drop them.
  return { ...row, related: new Map([...row.related, [first, withRelation(known, rest, known)]]) }
}

/** `relations: ['posts', 'posts.comments']`, `relations: { posts: { comments: true } }`; undefined where it can't be read */
function withRelations(row: Row, said: Value | undefined): Row | undefined {
  if (!said) return row
  const one = oneOf(said)
  if (one.is === 'list') {
    const paths = one.items.map(plainTextOf)
    // One path that can't be read spoils the whole answer, as a row that lacks a relation would
    // look complete.
    if (one.open || paths.includes(undefined)) return undefined
    return paths.reduce((whole, path) => withRelation(whole, path!.split('.')), row)
  }
  if (one.is !== 'object' || one.open || one.like) return undefined
  const related = new Map(row.related)
  for (const [name, inner] of one.members) {
    if (isFalse(inner)) continue
    const known = related.get(name) ?? bare
    // `true` keeps what was known of the relation; an object goes one level deeper, and if that
    // can't be read, neither can the whole.
    const held = isTrue(inner) ? known : withRelations(known, inner)
    if (!held) return undefined
    related.set(name, held)
  }
  return { ...row, related }
}

/** `select: ['id', 'name']`, `select: { id: true, owner: { name: true } }` */
function withColumns(row: Row, said: Value | undefined): Row | undefined {
  if (!said) return row
  const one = oneOf(said)
  if (one.is === 'list') {
    const names = one.items.map(plainTextOf)
    return names.includes(undefined) ? undefined : { ...row, columns: new Set(names as string[]) }
  }
  if (one.is !== 'object' || one.open || one.like) return undefined
  const chosen = [...one.members].filter(([, inner]) => !isFalse(inner))
  const related = new Map(row.related)
  for (const [name, inner] of chosen) {
    // Only a relation that is already loaded is narrowed. With `{ id: true, owner: { name: true }
    // }`, the columns are `id` and `owner`, and a loaded owner keeps just `name`; where the inner
    // part can't be read, the owner stays as it was.
    const held = related.get(name) && !isTrue(inner) ? withColumns(related.get(name)!, inner) : undefined
    if (held) related.set(name, held)
  }
  return { columns: new Set(chosen.map(([name]) => name)), related }
}

/** Options that say nothing of what a row has. */
const beside = /^(?:where|order|skip|take|cache|lock|withDeleted|comment|transaction|relationLoadStrategy)$/

/** What comes with such options; in older versions, conditions alone may stand there. */
function rowFor(how: Value | undefined): Row | undefined {
  const one = oneOf(how)
  // No options, or a constant such as null, ask for the plain entity. Anything else that isn't an
  // object may hold relations we can't see.
  if (!how || one.is !== 'object') return how && one.is !== 'constant' ? undefined : bare
  const { members: said } = one
  // `findOne({ email })` has no name of an option, so it is all conditions. An empty object is
  // taken as options without content, which gives the plain entity too.
  const isWhere = said.size > 0 && ![...said.keys()].some((name) => isOption.test(name))
  if (isWhere) return bare
  const others = [...said.keys()].filter((name) => !beside.test(name) && !/^(?:relations|select)$/.test(name))
  if (others.length > 0 || one.open || one.like) return undefined
  const related = withRelations(bare, said.get('relations'))
  // Relations go first, since withColumns narrows only those it finds in the row.
  return related && withColumns(related, said.get('select'))
}
/**
 * Wider than `beside`: `join` or `loadRelationIds` show that options stand here, but what they
 * bring isn't worked out, so rowFor gives undefined for them.
 */
const isOption = new RegExp(`${beside.source}|^(?:relations|select|join|loadRelationIds|loadEagerRelations)$`)

/**
 * Gives a copy, as the same instance may be held elsewhere. Without a row, the instance keeps what
 * it had.
 */
const withRow = (found: Value, row: Row | undefined, mayBeNone = false): Value =>
  found.is === 'instance' ? { ...found, ...(row && { row }), ...(mayBeNone && { mayBeNone }) } : found

/** `users.findOne({ where, relations })`, `users.findOneBy(where)`, and in older versions `users.findOne(where, options)` */
const asking =
  (entityOf: (call: Call) => Value, name: string) =>
  (call: Call): Value => {
    const [first, second] = call.args
    // Names with `By` take conditions alone, so nothing more comes along. For the others, a second
    // argument holds the options and the first is then the conditions.
    const row = /By/.test(name) ? bare : rowFor(second ?? first)
    // The `OrFail` names are left out: they throw where there is no row, so their result is never
    // missing.
    const mayBeNone = /^findOne(?:By)?$/.test(name) && call.args.some((one) => holdsPart(one))
    return withRow(entityOf(call), row, mayBeNone)
  }

// ---- Results of changes

const found = (properties: JsonObject, optional: readonly string[] = []): Native => {
  const required = Object.keys(properties).filter((name) => !optional.includes(name))
  return () => shaped({ type: 'object', properties, required })
}
const raw = { type: 'array', items: anything }
const changed = found({ generatedMaps: raw, raw, affected: integer })
const inserted = found({ identifiers: raw, generatedMaps: raw, raw })
const removed = found({ raw, affected: { type: ['integer', 'null'] } })

/** What comes with the request is told by the columns that keep it, whatever the answer is. */
const telling =
  (keep: Native, answer: Native): Native =>
  (call) => {
    // Called for what it notes about the request; its own result is dropped.
    keep(call)
    return answer(call)
  }

const finders = 'find findBy findAndCount findAndCountBy findOne findOneBy findOneOrFail findOneByOrFail'

function methodsFor(entityOf: (call: Call) => Value): Record<string, Native> {
  const keeps = keeping((call) => withRow(entityOf(call), bare))
  const counted = (name: string): Native => {
    // Only the rows are taken from `find`; the real name still goes to `asking`, so
    // `findAndCountBy` reads its argument as conditions.
    const find = keeping(asking(entityOf, name)).find!
    return (call) => list([find(call) ?? unknown, shaped(integer)])
  }
  return {
    ...keeps,
    ...Object.fromEntries(
      finders.split(' ').map((name): [string, Native] => {
        if (name.startsWith('findAnd')) return [name, counted(name)]
        return [name, keeping(asking(entityOf, name))[name]!]
      }),
    ),
    // `users.save(user)` gives that one.
    save: (call) => {
      const one = oneOf(call.args[0])
      const made = keeps.save!(call)
      // The call above is needed even where its result isn't used, as it ties the given values to
      // their columns.
      return one.is === 'instance' || one.is === 'list' ? call.args[0] : made
    },
    ...each('update updateAll softDelete restore increment decrement', telling(keeps.update!, changed)),
    ...each('insert upsert', telling(keeps.create!, inserted)),
    delete: telling(keeps.findBy!, removed),
    ...each('exist existsBy exists', () => shaped(boolean)),
    ...each('sum average minimum maximum', () => shaped({ type: ['number', 'null'] })),
    query: () => unknown,
    // The alias leads to an empty path, which means the entity itself. Later steps look their
    // names up here.
    createQueryBuilder: (call) =>
      outside(query, {
        data: {
          of: entityOf(call),
          row: bare,
          names: new Map([[plainTextOf(call.args[0]) ?? '', []]]),
        } satisfies Query,
      }),
  }
}

// ---- Queries that are put together step by step

interface Query {
  of: Value
  /** Undefined where a step has added something that can't be told. */
  row: Row | undefined
  /** The relations that lead to what a query calls by these names. */
  names: ReadonlyMap<string, readonly string[]>
}

/**
 * The cast holds because each value made here with this path gets a Query as its data.
 */
const queryIn = (value: Value | undefined): Query | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === query ? (one.data as Query) : undefined
}

const step =
  (change: (query: Query, args: readonly Value[]) => Partial<Query>): Native =>
  ({ self, args }) => {
    const known = queryIn(self)
    // A new value is made, so a query kept from before this step stays as it was. `{ row:
    // undefined }` overwrites the row, while `{}` leaves all in place.
    return known ? outside(query, { data: { ...known, ...change(known, args) } }) : self
  }

/** `.leftJoinAndSelect('user.posts', 'post')` */
const joined = step(({ row, names }, [path, alias]) => {
  // After `createQueryBuilder('user')`, `'user.posts'` finds the empty path of `user` and makes
  // `['posts']`, kept under `post`. A later `'post.comments'` then makes `['posts', 'comments']`.
  const [from = '', relation] = plainTextOf(path)?.split('.') ?? []
  const before = names.get(from)
  // The row stays undefined through later joins, as they add only to a row that is known.
  if (!before || !relation) return { row: undefined }
  const whole = [...before, relation]
  return {
    row: row && withRelation(row, whole),
    names: new Map([...names, [plainTextOf(alias) ?? relation, whole]]),
  }
})

/** `.select(['user.id', 'user.name'])`; what else it may be gives rows with other fields. */
const chosen = step(({ row, names }, [what]) => {
  // `'user'` alone changes nothing; `'user.id'` narrows the columns of the entity itself. A column
  // of a joined alias, or an expression, makes the entity unknown.
  const said = (what?.is === 'list' ? what.items : [what]).map(plainTextOf)
  const own = said.map((one) => /^(\w+)\.(\w+)$/.exec(one ?? ''))
  const isWhole = said.length === 1 && names.get(said[0] ?? '')?.length === 0
  if (isWhole) return {}
  const isRead = row && own.every((one) => one && names.get(one[1]!)?.length === 0)
  return isRead
    ? { row: { ...row, columns: new Set(own.map((one) => one![2]!)) } }
    : { of: unknown, row: undefined }
})

const rowIn = (self: Value | undefined): Value => {
  const known = queryIn(self)
  return known ? withRow(known.of, known.row) : unknown
}
const rows: Native = ({ self }) => list([rowIn(self)], true)

// ---- The manager of all entities gets the class first

const ofRepository = methodsFor(entityOfTypes)
/**
 * The first of these also stands for the manager that a data source hands to the function of a
 * transaction.
 */
const managers = ['typeorm.EntityManager', 'typeorm.DataSource().manager', 'typeorm.DataSource.manager']

const managed = (name: string): Native => {
  const does = ofRepository[name]!
  return (call) => {
    const [first, ...rest] = call.args
    const type = oneOf(first)
    // `manager.findOne(User, { where })` becomes `findOne({ where })` on a repository of `User`,
    // so both ways share one table.
    if (type.is === 'type') return does({ ...call, self: outside(repository, { data: type }), args: rest })
    // `manager.save(user)` names no class: what was given comes back.
    return /^(?:save|remove|recover)$/.test(name) ? first : undefined
  }
}

const repositoryFor: Native = ({ args }) => outside(repository, { data: args[0] })

/**
 * Where names meet, the later entry wins: `save` of an entity class gives the entity itself, not
 * the argument as in a repository.
 */
export const typeorm: Knowledge = {
  calls: {
    // `User.findOneBy({ id })`, `user.save()`
    ...methodsOf(['typeorm.BaseEntity'], {
      ...methodsFor(entityOfType),
      ...each('save reload remove softRemove recover', entityOfType),
    }),
    ...methodsOf([repository, 'typeorm.EntityRepository'], ofRepository),
    ...methodsOf(managers, {
      ...Object.fromEntries(Object.keys(ofRepository).map((name) => [name, managed(name)])),
      getRepository: repositoryFor,
      // The function stands last, since an isolation level may come before it. It gets this same
      // manager.
      transaction: ({ self, args, tracer, module }) =>
        tracer.call(args.at(-1) ?? unknown, [self ?? unknown], module),
    }),
    ...each(
      'typeorm.getRepository typeorm.DataSource().getRepository typeorm.DataSource.getRepository',
      repositoryFor,
    ),
    ...each('typeorm.DataSource().transaction typeorm.DataSource.transaction', (({ args, tracer, module }) =>
      tracer.call(args.at(-1) ?? unknown, [outside(managers[0]!)], module)) as Native),
    ...methodsOf([query], {
      ...each('getOne getOneOrFail', ({ self }: Call) => rowIn(self)),
      getMany: rows,
      getManyAndCount: (call) => list([rows(call) ?? unknown, shaped(integer)]),
      getCount: () => shaped(integer),
      getExists: () => shaped(boolean),
      ...each('leftJoinAndSelect innerJoinAndSelect', joined),
      select: chosen,
      // These give rows with other fields.
      ...each('distinctOn from getRawOne getRawMany getRawAndEntities execute stream', () =>
        outside(query, { data: { of: unknown, row: undefined, names: new Map() } satisfies Query }),
      ),
      // What they put into a row, they call as they like.
      ...each(
        'leftJoinAndMapOne leftJoinAndMapMany innerJoinAndMapOne innerJoinAndMapMany loadRelationCountAndMap addSelect',
        step(() => ({ row: undefined })),
      ),
      '*': ({ self }) => self,
    }),
  },
}
