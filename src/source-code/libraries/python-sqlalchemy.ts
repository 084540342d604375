import type { JsonObject } from '../../base/record'
import type { TypeCode } from '../code'
import type { Call, Knowledge, Native } from '../program/natives'
import { Shape, shapeValue } from '../program/shape'
import {
  isFalse,
  isTrue,
  type Located,
  list,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { orNull } from '../types/schemas'
import { choicesIn } from './python'

// The columns of SQLAlchemy's models, and what leads from one model to another.

const types: Record<string, JsonObject> = {
  ...each('Integer SmallInteger BigInteger', integer),
  ...each('String Text Unicode UnicodeText VARCHAR CHAR Interval INET', string),
  Boolean: boolean,
  ...each('Float Numeric DOUBLE', number),
  ...each('DateTime TIMESTAMP', format('date-time')),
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
  const name = one.path.replace(/\(\)$/, '').split('.').at(-1)!
  const [first, ...others] = one.args ?? []
  if (name === 'ARRAY') return { type: 'array', items: typeIn(first) ?? {} }
  if (name === 'as_mutable') return typeIn(first)
  if (name === 'Enum') {
    const choices = choicesIn(first?.is === 'text' ? list([first, ...others]) : first)
    return { ...string, ...choices }
  }
  return Object.hasOwn(types, name) ? types[name] : undefined
}

const column: Native = ({ args, named }) => {
  const said = [...args, ...(named.has('type_') ? [named.get('type_')] : [])]
  const schema = said.map(typeIn).find(Boolean)
  const isNullable = named.has('nullable') ? isTrue(named.get('nullable')) : !isTrue(named.get('primary_key'))
  // Columns that the database fills may be left out.
  const isOptional =
    isNullable || ['primary_key', 'default', 'server_default'].some((name) => named.has(name))
  return shapeValue('column', new Shape(isNullable ? orNull(schema ?? {}) : { ...schema }, isOptional))
}

/** The class that a line stands in. */
const classAt = (module: Module, line: number): TypeCode | undefined =>
  [...module.types.values()].find(({ code }) => code.line <= line && line <= code.lastLine)?.code

/** `__tablename__ = 'owners'`, or what its class is called. */
function tableOf({ name, fields }: TypeCode): string {
  const said = fields.find((one) => one.name === '__tablename__')?.value
  return said?.is === 'text' ? said.value : name.replace(/(?<=.)(?=[A-Z])/g, '_').toLowerCase()
}

/** `owner = db.relationship(Owner)` is one of them where this model has its key, else all that have ours. */
const relationship: Native = ({ tracer, module, line, args, named }: Call) => {
  const said = args[0] ?? named.get('argument')
  const name = plainTextOf(said)?.split('.').at(-1)
  const to = oneOf(name ? tracer.names.find(module, name, 'type') : said)
  if (to.is !== 'type') return unknown
  const other: Located<'instance'> = {
    is: 'instance',
    typed: { type: { is: 'named', name: to.code.name, of: [] }, module: to.module },
  }
  const own = classAt(module, line)
  const keys = JSON.stringify(own?.fields ?? []).match(/"value":"[\w.]+\.\w+"/g) ?? []
  const isOne = isFalse(named.get('uselist')) || keys.some((key) => key.includes(`"${tableOf(to.code)}.`))
  return isOne ? other : list([other], true)
}

const homes = ['sqlalchemy', 'sqlalchemy.orm', 'sqlmodel', 'flask_sqlalchemy.SQLAlchemy()']

export const pythonSqlalchemy: Knowledge = {
  calls: {
    ...each('sqlalchemy.Column flask_sqlalchemy.SQLAlchemy().Column sqlalchemy.orm.mapped_column', column),
    ...each(
      homes.flatMap((home) => [`${home}.relationship`, `${home}.Relationship`]).join(' '),
      relationship,
    ),
    // `class ShopDatabase(SQLAlchemy)` is one, too.
    'flask_sqlalchemy.SQLAlchemy.new': () => outside('flask_sqlalchemy.SQLAlchemy()'),
  },
}
