/*
 * Reads the models and enums out of the program's `.prisma` files once, when the library is built,
 * and answers calls to a Prisma client from them. A member of a client, such as `prisma.user`,
 * becomes an outside value that carries the name of its model, and the calls on that value read
 * the name back. Each such call first tells what the columns say about the values in its question,
 * and then builds the schema of its answer from the same question. Types that name a model or its
 * payload go the same way to a schema, without a call.
 */
import type { JsonObject } from '../../base/record'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import type { Program } from '../program/program'
import { withFields } from '../program/shape'
import {
  constant,
  isFalse,
  isTrue,
  itemsOf,
  list,
  membersOf,
  object,
  oneOf,
  outside,
  shaped,
  type Typed,
  text,
  unknown,
  type Value,
  wholesIn,
} from '../program/values'
import { anything, boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { type Schemas, schemasOf } from '../types/schemas'
import { holdsPart, takeIn } from './script-stores'
import { type Columns, tellColumns } from './stored-columns'

// Prisma: files of its own say which tables there are, and each question says which columns it wants.

const kinds: Record<string, JsonObject> = {
  String: string,
  Int: integer,
  BigInt: integer,
  Float: number,
  // It is written as a text, so that no digit is lost.
  Decimal: string,
  Boolean: boolean,
  DateTime: format('date-time'),
  Json: anything,
  // A list of numbers, written in one way or another.
  Bytes: anything,
}

interface Column {
  /**
   * The type's name without `[]` or `?`: a scalar, an enum or another model. For `posts Post[]` it
   * is `Post`, and `isList` is true.
   */
  kind: string
  isList: boolean
  isOptional: boolean
  /** The database fills it, or Prisma does. */
  hasDefault: boolean
}
type Model = ReadonlyMap<string, Column>

interface Tables {
  /**
   * Views and composite types stand here too, since they are read in the same way as models.
   */
  models: ReadonlyMap<string, Model>
  choices: ReadonlyMap<string, readonly string[]>
}

/** `enum Role { … }`, `model User { … }`: the closing bracket stands alone, others may stand in a column's default. */
const blocks = /^(model|view|type|enum)\s+(\w+)\s*\{(.*?)^\s*\}/gms

function tablesIn(source: string): Tables {
  const models = new Map<string, Model>()
  const choices = new Map<string, string[]>()
  for (const [, sort, name = '', body = ''] of source.matchAll(blocks)) {
    const lines = body.split('\n').map((line) => line.trim())
    // The first word of a line is the choice. Blank lines and those that begin with `//` or `@@`
    // have none, and add nothing.
    if (sort === 'enum')
      choices.set(
        name,
        lines.flatMap((line) => /^\w+/.exec(line)?.[0] ?? []),
      )
    else {
      const columns = lines.flatMap((line) => {
        const [, column, kind, many, optional] = /^(\w+)\s+(\w+)(\[\])?(\?)?/.exec(line) ?? []
        return column && kind
          ? [
              [
                column,
                {
                  kind,
                  isList: Boolean(many),
                  isOptional: Boolean(optional),
                  hasDefault: /@(?:default|updatedAt)\b/.test(line),
                },
              ] as const,
            ]
          : []
      })
      models.set(name, new Map(columns))
    }
  }
  return { models, choices }
}

const client = '@prisma/client.PrismaClient'
/** What programs call a client that other code has made, and where they keep one while they are reloaded. */
const clients = [
  client,
  '@prisma/client.Prisma.TransactionClient',
  'PrismaService',
  ...['', 'global.', 'globalThis.'].map((owner) => `${owner}prisma`),
]
const table = 'prisma.table'

/** What a question names under `select` and its like. */
const askedFor = (question: Value | undefined, how: string) => membersOf(oneOf(question)).get(how)

/** Whether it may name more than is seen here. */
const isOpen = (question: Value | undefined): boolean => {
  const one = oneOf(question)
  // No question at all is not open: then the defaults of the model hold. A question that is there
  // but is no object, such as a variable nobody knows, may name anything.
  return question !== undefined && (one.is !== 'object' || Boolean(one.open ?? one.like))
}

const incomplete = { 'x-discovery-incomplete': ['properties'] }

const objectOf = (properties: JsonObject, optional: ReadonlySet<string> = new Set()): JsonObject => {
  // All properties are required but the ones named as optional, and `required` is left out when
  // none remains.
  const required = Object.keys(properties).filter((name) => !optional.has(name))
  return { type: 'object', properties, ...(required.length > 0 && { required }) }
}

/** `{ include: { posts: true } }` where it stands as a type. */
function saidBy(tracer: Tracing, typed: Typed): Value {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'form') return unknown
  const { type } = meaning
  // `typeof withPosts` is evaluated in the scope of the module where the type is written, as the
  // name may mean something else where the type is used.
  if (type.is === 'of-value') return tracer.evaluate(type.value, meaning.typed.module.scope)
  if (type.is === 'exactly') return typeof type.value === 'string' ? text(type.value) : constant(type.value)
  if (type.is !== 'object') return unknown
  // Each field is read in turn with the module of the type around it. A field without a type, or
  // with one not handled above, ends as unknown, which later makes the payload incomplete.
  return object(
    type.fields.map(({ name, type = { is: 'unknown' } }) => [
      name,
      saidBy(tracer, { ...meaning.typed, type }),
    ]),
  )
}

export function prismaLibrary({ settings }: Program): Knowledge {
  const sources = [...settings].flatMap(([path, source]) => (path.endsWith('.prisma') ? [source] : []))
  // All files are read as one, so a model in one may use an enum from another. The line break
  // between them is needed, as a block is only found at the start of a line.
  const { models, choices } = tablesIn(sources.join('\n'))
  // It returns nothing for the name of a model, and that is how the functions below tell a
  // relation from a column that holds a value itself.
  const plain = (name: string): JsonObject | undefined =>
    kinds[name] ?? (choices.has(name) ? { type: 'string', enum: choices.get(name) } : undefined)

  /** Relations come only when they are asked for. */
  function schemaOf(name: string, question: Value | undefined, schemas: Schemas, depth = 0): JsonObject {
    const model = models.get(name)
    // Models refer to each other, so nesting ends here: depths 0 to 5 are written out, and
    // anything deeper, like a model that is not known, is `{}`.
    if (!model || depth > 5) return {}
    const [select, include, omit] = ['select', 'include', 'omit'].map((how) => askedFor(question, how))
    // `select` names all that comes back, while `include` adds to the columns that come anyway.
    // Where both are given, `select` counts.
    const wanted = select ?? include
    const optional = new Set<string>()
    const properties: JsonObject = {}
    const add = (field: string, schema: JsonObject) => {
      properties[field] = schema
      const one = oneOf(wanted)
      // A member that the question holds only in some cases makes a property that is there only in
      // some cases, so it must not be required.
      if (one.is === 'object' && one.optional?.has(field)) optional.add(field)
    }
    for (const [field, { kind, isList, isOptional }] of model) {
      const within = membersOf(oneOf(wanted)).get(field)
      // Under `select` a field has to be named. Otherwise plain columns come by themselves, and a
      // relation only if it is named, because `plain` has nothing for it. So `include: { posts:
      // true }` on a model with `id` and `posts` gives both, and no question gives `id` alone.
      const isWanted = select ? within : (within ?? plain(kind))
      if (!isWanted || isFalse(within) || isTrue(membersOf(omit).get(field))) continue
      // `posts: true` asks for the related model with its defaults, so no question goes down.
      // `posts: { select: { title: true } }` is itself the question for the next level.
      const schema = plain(kind) ?? schemaOf(kind, isTrue(within) ? undefined : within, schemas, depth + 1)
      add(field, isList ? { type: 'array', items: schema } : isOptional ? orNull(schema) : schema)
    }
    const counted = membersOf(oneOf(wanted)).get('_count')
    if (counted) add('_count', countsOf(model, counted))
    const whole = objectOf(properties, optional)
    // This comes before the naming below, so that a shape of which only a part is seen never
    // becomes the schema that stands for the whole model.
    if ([question, wanted, omit].some(isOpen)) return { ...whole, ...incomplete }
    // Only the model with its default columns goes by the model's name. With `select`, `include`
    // or `omit` the shape belongs to this one question and is written out in place.
    return wanted || omit ? whole : schemas.named(name, whole)
  }

  /** `_count: { select: { posts: true } }`, or of all that there may be many of */
  function countsOf(model: Model, counted: Value): JsonObject {
    const said = [...membersOf(askedFor(counted, 'select')).keys()]
    // Lists of plain values, such as `tags String[]`, are left out: only relations are counted.
    // This holds for `_count: true`, which names none.
    const all = [...model].flatMap(([name, { kind, isList }]) => (isList && !plain(kind) ? [name] : []))
    return objectOf(Object.fromEntries((said.length > 0 ? said : all).map((name) => [name, integer])))
  }

  /** `_sum: { price: true }` and its like, and the columns that `groupBy` names. */
  function summaryOf(name: string, question: Value | undefined): JsonObject {
    const column = (field: string) => plain(models.get(name)?.get(field)?.kind ?? '') ?? {}
    const by = itemsOf(askedFor(question, 'by')).flatMap((one) => (one.is === 'text' ? [one.text] : []))
    const parts = ['_count', '_sum', '_avg', '_min', '_max'].flatMap((how): [string, JsonObject][] => {
      const said = askedFor(question, how)
      if (!said) return []
      // `_count: true` is one number. With fields named, as in `_count: { id: true }`, it is an
      // object with a number for each.
      if (isTrue(said)) return [[how, integer]]
      // A count is a number even over no rows, but the others are null then. An average is a
      // number whatever the column is, while `_sum`, `_min` and `_max` keep the column's own
      // schema.
      const fields = [...membersOf(said).keys()].map((field): [string, JsonObject] => [
        field,
        how === '_count' ? integer : orNull(how === '_avg' ? number : column(field)),
      ])
      return [[how, objectOf(Object.fromEntries(fields))]]
    })
    return objectOf(Object.fromEntries([...by.map((field) => [field, column(field)] as const), ...parts]))
  }

  const columnsOf =
    (name: string): Columns =>
    (field) => {
      const kind = models.get(name)?.get(field)?.kind
      // A Decimal that comes back is a text, but one that is given counts as a number.
      const schema = kind === 'Decimal' ? number : kind && plain(kind)
      // For a relation the columns of the other model follow, as in `where: { author: { name } }`.
      // They are looked up only when a field is asked for, so models that refer to each other
      // don't loop.
      return schema ? { schema } : kind ? { of: columnsOf(kind) } : undefined
    }

  /** What a new row is made of. */
  const rowOf = (name: string): JsonObject =>
    withFields(
      { type: 'object' },
      [...(models.get(name) ?? [])].flatMap(([field, { kind, isList, isOptional, hasDefault }]) => {
        // A relation has no schema here, so it drops out of the row below.
        const schema = kind === 'Decimal' ? number : plain(kind)
        const whole =
          schema && (isList ? { type: 'array', items: schema } : isOptional ? orNull(schema) : schema)
        const isNeeded = !isList && !isOptional && !hasDefault
        return whole ? [[field, { schema: whole, isNeeded, isGiven: false }]] : []
      }),
    )

  /** A question to a table of which the name is known. */
  const asked =
    (
      answer: (name: string, question: Value | undefined, schemas: Schemas) => Value,
      /** Where a new row stands. */
      isNew?: 'data' | 'create',
    ): Native =>
    ({ self, args: [question], tracer }) => {
      const one = oneOf(self)
      // `tableOf` has put the model's name there. For any other value no model is found, and the
      // answer is as open as that of an unknown model.
      const name = one.is === 'outside' ? String(one.data) : ''
      for (const part of ['where', 'data', 'create', 'update'])
        tellColumns(askedFor(question, part), columnsOf(name))
      for (const part of ['data', 'create', 'update']) {
        const given = askedFor(question, part)
        // `createMany` takes a list in `data`, and each item is a row. A single object is treated
        // as a list of one.
        const all = itemsOf(given).length > 0 ? itemsOf(given) : given ? [given] : []
        // In an `upsert` only `create` makes a new row. Its `update` may name just a few columns,
        // so it is not taken as one.
        takeIn(tracer, all, rowOf(name), part === isNew)
      }
      const { body } = tracer.contract
      // Inputs that stand whole in the question are marked as passed on, but for a body that is
      // already said. A mark that is set stays set.
      for (const whole of wholesIn(question)) whole.isPassedOn ||= whole !== body || !body.isSaid
      return answer(name, question, schemasOf(tracer))
    }
  const entity = (name: string, question: Value | undefined, schemas: Schemas) =>
    shaped(schemaOf(name, question, schemas))
  // `findUnique` and `findFirst` may return null, but that is only said when `holdsPart` finds
  // something in the question. The `OrThrow` calls use `entity` and never say it.
  const entityOrNone = (name: string, question: Value | undefined, schemas: Schemas) =>
    question && holdsPart(question)
      ? shaped(orNull(schemaOf(name, question, schemas)))
      : entity(name, question, schemas)

  const many = (...question: Parameters<typeof entity>) => list([entity(...question)], true)
  const counted = () => shaped(objectOf({ count: integer }))

  // The client lowers only the first letter: the model `UserProfile` is reached as
  // `prisma.userProfile`.
  const byMember = new Map(
    [...models.keys()].map((name) => [name.charAt(0).toLowerCase() + name.slice(1), name]),
  )
  const tableOf: Property = (_, __, member) => {
    const name = byMember.get(member)
    // Members that are no model, such as `$transaction`, get nothing here and are left to the
    // calls below.
    return name === undefined ? undefined : outside(table, { data: name })
  }
  /** `Role.ADMIN` */
  const choiceOf =
    (names: readonly string[]): Property =>
    (_, __, name) =>
      names.includes(name) ? text(name) : undefined

  return {
    types: {
      '@prisma/client.Prisma.JsonValue': () => anything,
      '@prisma/client.Prisma.Decimal': () => string,
      ...Object.fromEntries(
        [...models.keys()].flatMap((name) => [
          [`@prisma/client.${name}`, (tracer) => schemaOf(name, undefined, schemasOf(tracer))],
          [
            `@prisma/client.Prisma.${name}GetPayload`,
            (tracer, [question]) => schemaOf(name, question && saidBy(tracer, question), schemasOf(tracer)),
          ],
        ]),
      ),
      ...Object.fromEntries(
        [...choices.keys()].map((name) => [`@prisma/client.${name}`, () => plain(name)!]),
      ),
    },
    members: {
      ...each(clients.map((one) => `${one}.*`).join(' '), tableOf),
      ...Object.fromEntries(
        [...choices].map(([name, names]) => [`@prisma/client.${name}.*`, choiceOf(names)]),
      ),
    },
    calls: {
      [client]: () => outside(client),
      // `$transaction((tx) => …)`, and one of questions that are asked together
      ...methodsOf([client, 'prisma', 'PrismaService'], {
        // The function gets the client itself as its `tx`, so `tx.user` finds the same tables, and
        // what it returns is the result. A list of questions has its answers in it already and is
        // returned as it is.
        $transaction: ({ args: [does], self = outside(client), tracer, module }) =>
          does?.is === 'function' ? tracer.call(does, [self], module) : does,
        ...each('$extends $on', ({ self }: Call) => self),
        ...each('$queryRaw $queryRawUnsafe', ({ types, tracer }: Call) =>
          types[0] ? tracer.instance(types[0]) : unknown,
        ),
        ...each('$executeRaw $executeRawUnsafe', () => shaped(integer)),
      }),
      // `Prisma.validator<Prisma.UserDefaultArgs>()({ include: { posts: true } })`
      '@prisma/client.Prisma.validator': () => outside('prisma.validator'),
      'prisma.validator': ({ args }) => args[0],
      ...methodsOf([table], {
        ...each('findUnique findFirst', asked(entityOrNone)),
        ...each('findUniqueOrThrow findFirstOrThrow update delete', asked(entity)),
        create: asked(entity, 'data'),
        upsert: asked(entity, 'create'),
        ...each('findMany updateManyAndReturn', asked(many)),
        createManyAndReturn: asked(many, 'data'),
        createMany: asked(counted, 'data'),
        ...each('updateMany deleteMany', asked(counted)),
        count: asked((_, question) => {
          // `count({ select: { name: true } })` returns an object with a number for each name, and
          // without `select` it is a bare number.
          const names = [...membersOf(askedFor(question, 'select')).keys()]
          return shaped(
            names.length > 0 ? objectOf(Object.fromEntries(names.map((name) => [name, integer]))) : integer,
          )
        }),
        aggregate: asked((name, question) => shaped(summaryOf(name, question))),
        groupBy: asked((name, question) => list([shaped(summaryOf(name, question))], true)),
      }),
    },
  }
}
