/*
 * Derives JSON schemas from SQLAlchemy columns and finds the models that relationships lead to.
 * Column types arrive as outside values, which `typeIn` maps to schemas; `column` adds whether the
 * value may be null or left out, and `mappedColumn` first consults the annotation of the field.
 * `relationship` gives an instance or an open list of the other model. Reflection through
 * `__table__` or `inspect` leads to a list of column names, so that loops over columns can be
 * followed.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import { named as namedType, type TypeCode } from '../code'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import { once } from '../program/once'
import { Shape, shapeValue } from '../program/shape'
import {
  constant,
  instanceOf,
  isFalse,
  isTrue,
  itemsOf,
  list,
  type Module,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { withSent } from '../types/given'
import { isEmpty } from '../types/left-open'
import { schemasOf } from '../types/schemas'
import { choicesIn } from './python-options'

// The columns of SQLAlchemy's models, and what leads from one model to another.

const types: Record<string, JsonObject> = {
  ...each('Integer SmallInteger BigInteger', integer),
  ...each('String Text Unicode UnicodeText VARCHAR CHAR Interval INET', string),
  Boolean: boolean,
  ...each('Float Numeric DECIMAL DOUBLE', number),
  // Packages add columns of their own.
  ...each('DateTime TIMESTAMP ArrowType UTCDateTime TZDateTime AwareDateTime', format('date-time')),
  ...each('EmailType URLType PhoneNumberType CountryType LocaleType IPAddressType', string),
  UUIDType: format('uuid'),
  JSONType: { type: 'object' },
  Date: format('date'),
  Time: format('time'),
  ...each('UUID Uuid GUID', format('uuid')),
  ...each('JSON JSONB HSTORE', { type: 'object' }),
  LargeBinary: format('byte'),
  ForeignKey: integer,
}

/** `db.String(80)`, `ARRAY(db.Text)`, `MutableDict.as_mutable(JSONB)` */
function typeIn(value: Value | undefined): JsonObject | undefined {
  const one = oneOf(value)
  if (one.is !== 'outside') return undefined
  // `sqlalchemy.String()` and `sqlalchemy.String` both come down to `String`, whichever package
  // the path starts with.
  const name = one.path.replace(/\(\)$/, '').split('.').at(-1)!
  const [first, ...others] = one.args ?? []
  // `ARRAY(db.Text)` is an array of strings; an item type that is not recognised leaves the items
  // open as `{}`.
  if (name === 'ARRAY') return { type: 'array', items: typeIn(first) ?? {} }
  if (name === 'as_mutable') return typeIn(first)
  if (name === 'Enum') {
    // `Enum('new', 'paid')` spreads its choices over the arguments, so they are gathered into a
    // list; a class or a list comes as the first argument alone.
    const choices = choicesIn(first?.is === 'text' ? list([first, ...others]) : first)
    return { ...string, ...choices }
  }
  // A plain look-up would also find what objects inherit, such as `constructor`, for a type of
  // that name.
  return Object.hasOwn(types, name) ? types[name] : undefined
}

/** Flask writes an exact number as a text, unless the program has its own way to write one. */
const writesTexts = once(({ program }: Tracing): boolean => {
  const texts = program.paths.flatMap((path) =>
    path.endsWith('.py') ? (program.excerpt(path, 1, Number.POSITIVE_INFINITY) ?? '') : [],
  )
  const isOther = /^(?:from|import) (?:fastapi|django|starlette)\b|\bJSON(?:Encoder|Provider)\b/m
  // Some file has to import from `flask`, and a single file that imports another framework or
  // mentions a JSON encoder or provider turns this off for the whole program.
  return texts.some((one) => /^from flask import\b/m.test(one)) && !texts.some((one) => isOther.test(one))
})

/** `db.Numeric(8, 2)` */
const isExact = (value: Value | undefined): boolean => {
  // `numeric` gives `asdecimal=False` the path `sqlalchemy.Float`, which does not match here, so
  // such a column remains a number.
  const one = oneOf(value)
  return one.is === 'outside' && /\b(?:Numeric|DECIMAL)(?:\(\))?$/.test(one.path)
}

/** `db.Numeric(asdecimal=False)` */
const numeric: Native = ({ named }) =>
  outside(isFalse(named.get('asdecimal')) ? 'sqlalchemy.Float' : 'sqlalchemy.Numeric')

const column: Native = ({ args, named, tracer }) => {
  // The type may stand anywhere: in `Column('name', String(80))` the text yields no schema and
  // `String` is the first that does. Order matters for `Column(String, ForeignKey('owners.id'))`,
  // where `String` wins over the integer assumed for a bare foreign key.
  const said = [...args, ...(named.has('type_') ? [named.get('type_')] : [])]
  const isText = said.some(isExact) && writesTexts(tracer)
  const schema = isText ? withSent(format('decimal'), number) : said.map(typeIn).find(Boolean)
  // An explicit `nullable` decides. Without it a column may be null unless it is the primary key,
  // so `Column(Integer)` may be and `Column(Integer, primary_key=True)` may not.
  const isNullable = named.has('nullable') ? isTrue(named.get('nullable')) : !isTrue(named.get('primary_key'))
  // Columns that the database fills may be left out.
  const isOptional =
    isNullable || ['primary_key', 'default', 'server_default'].some((name) => named.has(name))
  // The copy keeps the entries of `types`, which columns share, from being handed out themselves.
  const made = shapeValue('column', new Shape(isNullable ? orNull(schema ?? {}) : { ...schema }, isOptional))
  // `db.Enum(Colour)`: the code has one of those, and asks it for its name or its value.
  const choices = said.flatMap((one) => {
    // Only an enum given as a class is noted; choices written as texts have no class to ask.
    // `ofChoice` reads the result from `types`.
    const type = oneOf(one)
    const first =
      type.is === 'outside' && /\bEnum(?:\(\))?$/.test(type.path) ? oneOf(type.args?.[0]) : undefined
    return first?.is === 'type' ? [{ type: namedType(first.code.name), module: first.module }] : []
  })
  return choices.length > 0 ? { ...made, types: choices } : made
}

/** `order.state.name`, `order.state.value` */
const ofChoice: Property = (self, tracer, name) => {
  const [typed] = (self.is === 'outside' && self.types) || []
  // `value` resolves to the schema of the enum's class, while `name` becomes a string limited to
  // the names of its fields that are not hidden.
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return undefined
  if (name === 'value') return shaped(schemasOf(tracer).resolved(schemasOf(tracer).ofType(typed!)))
  const names = meaning.code.fields.filter(({ hidden }) => !hidden).map((one) => one.name)
  return shaped({ ...string, enum: names })
}

/** `about: Mapped[str | None] = mapped_column(String(140))`: its type says whether there may be none. */
const mappedColumn: Native = (call) => {
  const { tracer, module, line } = call
  // The call knows its line but not its field, so the field is found as the one whose value is a
  // call on that line.
  const field = classAt(module, line)?.fields.find(({ value }) => value?.is === 'call' && value.line === line)
  const noted = field?.type && schemasOf(tracer).ofType({ type: field.type, module })
  if (!noted || isEmpty(noted)) return column(call)
  // Null shows either in `type`, as in `['string', 'null']`, or somewhere within `anyOf`, which is
  // searched as text.
  const mayBeNull =
    listOf(noted.type).includes('null') || JSON.stringify(noted.anyOf ?? '').includes('"null"')
  // Later entries of a map win, so a `nullable` written in the call overrides the one from the
  // annotation. `Mapped[str | None]` with `String(140)` alone may be null.
  const made = column({ ...call, named: new Map([['nullable', constant(mayBeNull)], ...call.named]) })
  const shape = Shape.in(made)
  const said = recordOf(shape?.schema)
  // The annotation fills in where the call left the type open, as in `mapped_column()`; a type
  // from the call is otherwise kept.
  return shape && (isEmpty(said) || said.type === undefined)
    ? shapeValue('column', new Shape({ ...said, ...noted }, shape.isOptional))
    : made
}

/** The class that a line stands in. */
const classAt = (module: Module, line: number): TypeCode | undefined =>
  [...module.types.values()].find(({ code }) => code.line <= line && line <= code.lastLine)?.code

/** `__tablename__ = 'owners'`, or what its class is called. */
function tableOf({ name, fields }: TypeCode): string {
  // Without a table name, `OrderItem` becomes `order_item`: an underscore goes before each capital
  // but the first letter.
  const said = fields.find((one) => one.name === '__tablename__')?.value
  return said?.is === 'text' ? said.value : name.replace(/(?<=.)(?=[A-Z])/g, '_').toLowerCase()
}

/** `owner = db.relationship(Owner)` is one of them where this model has its key, else all that have ours. */
const relationship: Native = ({ tracer, module, line, args, named }: Call) => {
  const said = args[0] ?? named.get('argument')
  // The other model may be named as text because it is defined later: `'shop.models.Owner'` is
  // looked up as `Owner`.
  const name = plainTextOf(said)?.split('.').at(-1)
  const to = oneOf(name ? tracer.names.find(module, name, 'type') : said)
  if (to.is !== 'type') return unknown
  const other = instanceOf(to)
  const own = classAt(module, line)
  // Foreign keys are texts such as `owners.id` somewhere inside the fields, so the fields are
  // written out as JSON and searched for dotted values.
  const keys = JSON.stringify(own?.fields ?? []).match(/"value":"[\w.]+\.\w+"/g) ?? []
  // The quote before the table's name makes it match from the start: `"owners.` is in
  // `"owners.id"` but not in `"co_owners.id"`. With neither such a key nor `uselist=False`, the
  // result is an open list.
  const isOne = isFalse(named.get('uselist')) || keys.some((key) => key.includes(`"${tableOf(to.code)}.`))
  return isOne ? other : list([other], true)
}

/**
 * A column known by its name alone, which it keeps in `data`; `nameOf` counts on that being a
 * string.
 */
const columnPath = 'sqlalchemy.listed'
const models = ['flask_sqlalchemy.SQLAlchemy().Model', 'sqlalchemy.orm.DeclarativeBase', 'sqlmodel.SQLModel']
const reflected = 'sqlalchemy.mapper'

/** `{c.name: getattr(self, c.name) for c in self.__table__.columns}`: the columns of a model, each with its name. */
const columnsOf: Property = (self, tracer) => {
  // `tableIn` and `inspect` put the model into `data`. Its columns are the properties of its
  // resolved schema; where there are none, the answer is `unknown` and not an empty list, which
  // would claim that the model has no columns.
  const one = self.is === 'outside' ? (self.data as Value | undefined) : undefined
  const schemas = schemasOf(tracer)
  const { properties } = one ? schemas.resolved(schemas.ofValue(one)) : {}
  const names = Object.keys(recordOf(properties))
  return names.length > 0 ? list(names.map((name) => outside(columnPath, { data: name }))) : unknown
}
const nameOf = (one: Value): Value => text((one as Outside).data as string)
const tableIn: Property = (self) => outside(reflected, { data: self })

/**
 * Each home is paired with both spellings, which makes eight paths for the one function.
 */
const homes = ['sqlalchemy', 'sqlalchemy.orm', 'sqlmodel', 'flask_sqlalchemy.SQLAlchemy()']

/**
 * `list.keys` serves `__table__.columns.keys()`, as columns are a list here; items that are no
 * columns are left out.
 */
export const pythonSqlalchemy: Knowledge = {
  calls: {
    ...each('sqlalchemy.Numeric flask_sqlalchemy.SQLAlchemy().Numeric', numeric),
    ...each('sqlalchemy.Column flask_sqlalchemy.SQLAlchemy().Column', column),
    'sqlalchemy.orm.mapped_column': mappedColumn,
    ...each(
      homes.flatMap((home) => [`${home}.relationship`, `${home}.Relationship`]).join(' '),
      relationship,
    ),
    // `class ShopDatabase(SQLAlchemy)` is one, too.
    'flask_sqlalchemy.SQLAlchemy.new': () => outside('flask_sqlalchemy.SQLAlchemy()'),
    ...each('sqlalchemy.inspect sqlalchemy.inspection.inspect', (({ args }) =>
      outside(reflected, { data: args[0] })) as Native),
    'list.keys': ({ self }) =>
      list(
        itemsOf(self).flatMap((one) => (one.is === 'outside' && one.path === columnPath ? nameOf(one) : [])),
      ),
  },
  members: {
    ...methodsOf(['column'], each('name value', ofChoice)),
    ...methodsOf(models, each('__table__ __mapper__', tableIn)),
    ...methodsOf([reflected], each('columns c attrs column_attrs all_orm_descriptors', columnsOf)),
    // `inspect(order).mapper.column_attrs`
    [`${reflected}.mapper`]: (self) => self,
    ...methodsOf([columnPath], each('name key', nameOf)),
  },
}
