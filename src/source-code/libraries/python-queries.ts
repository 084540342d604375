/*
 * Follows SQLAlchemy calls from the question to the rows it finds. A question is an outside value
 * with the path `sql.Query`, whose `data` holds the model or value asked for. Methods such as
 * `filter` hand `self` on, so that `data` lasts through the chain until `entity` turns it into an
 * instance. What ends a chain gives that instance as one row, an open list or a page, and the
 * `_or_404` calls add a 404 reply to the contract as well.
 */
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { instanceOf, list, object, oneOf, outside, shaped, unknown, type Value } from '../program/values'
import { boolean, each, integer } from '../types/basics'

/** `User.query.get(1)`, `session.query(User).all()` */
const entity = (call: Call): Value => {
  const { self } = call
  // A question is opened by one level; an instance or a class that comes as `self` is taken as it
  // stands.
  const one = self?.is === 'outside' && self.data ? (self.data as Value) : self
  // `select(func.count()).select_from(Order)`
  if (one?.is === 'outside' && /\bfunc\.count\(\)$/.test(one.path)) return shaped(integer)
  // A class gives an instance of itself. What is neither class nor instance, such as a text, ends
  // as `unknown`.
  return one?.is === 'type' ? instanceOf(one) : one?.is === 'instance' ? one : unknown
}

/** `for order in session.query(Order)` asks for all of them. */
const query: Native = ({ args, self }) => {
  // The first argument alone decides: `select(User, Order)` is a question for `User`. The local
  // `each` hides the imported one in here.
  const data = args[0] ?? self
  const each = data?.is === 'type' ? { each: instanceOf(data) } : {}
  return { is: 'outside', path: 'sql.Query', data, ...each }
}

const one: Native = (call) => entity(call)

const pageOfQuery: Native = (call) =>
  object([
    ['items', many(call) ?? unknown],
    ...['total', 'page', 'pages', 'per_page'].map((name) => [name, shaped(integer)] as const),
    ...['has_next', 'has_prev'].map((name) => [name, shaped(boolean)] as const),
  ])

const oneOrMissing: Native = (call) => {
  call.tracer.contract.replies.push({ status: '404' })
  return entity(call)
}

/**
 * `session.get(User, 5)` names the class first; the key has no part in the result.
 */
const byKey: Native = ({ args }) => (args[0]?.is === 'type' ? instanceOf(args[0]) : unknown)

/**
 * One instance stands for any number of rows, so the list is left open.
 */
const many: Native = (call) => list([entity(call)], true)

const sessions = [
  'flask_sqlalchemy.SQLAlchemy().session',
  'sqlalchemy.orm.Session',
  'sqlalchemy.ext.asyncio.AsyncSession',
  'sqlmodel.Session',
  'sqlmodel.ext.asyncio.session.AsyncSession',
]

/** Questions to a store of SQLAlchemy. */
export const pythonQueries: Knowledge = {
  calls: {
    ...each(
      'flask_sqlalchemy.SQLAlchemy().session.query sqlalchemy.orm.Session.query sqlalchemy.orm.Session().query',
      query,
    ),
    // `current_app.db.session().query(Order)`, whoever made that session
    'any.query': (call) => (oneOf(call.args[0]).is === 'type' ? query(call) : undefined),
    ...methodsOf(['sql.Query', 'flask_sqlalchemy.SQLAlchemy().Model.query'], {
      ...each('get first one one_or_none scalar scalar_one scalar_one_or_none', one),
      ...each('get_or_404 first_or_404 one_or_404', oneOrMissing),
      ...each('all fetchall', many),
      paginate: pageOfQuery,
      ...each(
        'filter filter_by order_by group_by limit offset options join outerjoin distinct where scalars unique select_from',
        ({ self }: Call) => self,
      ),
      count: () => shaped(integer),
    }),
    ...each('sqlalchemy.select sqlmodel.select flask_sqlalchemy.SQLAlchemy().select', query),
    ...methodsOf(sessions, {
      get: byKey,
      // What is asked of a session is a question already.
      ...each('execute scalars exec', (({ args }) => args[0]) as Native),
      // `session.scalar(select(func.count()))` brings its question as an argument, while `entity`
      // looks at `self`; hence the swap, after which the count comes out as an integer.
      scalar: ({ args, ...call }) => one({ ...call, args, self: args[0] }),
    }),
    // `user.orders.select()`, where `orders: WriteOnlyMapped[Order]`
    ...each('list.select any.select', (({ tracer, self = unknown }) => {
      // An empty or unknown list gives `undefined` here, not a question without data.
      const [item] = self.is === 'list' || self.is === 'instance' ? tracer.itemsOf(self) : []
      return item?.is === 'instance' ? outside('sql.Query', { data: item }) : undefined
    }) as Native),
    'flask_sqlalchemy.SQLAlchemy().paginate': (call) => pageOfQuery({ ...call, self: call.args[0] }),
    ...each('flask_sqlalchemy.SQLAlchemy().first_or_404 flask_sqlalchemy.SQLAlchemy().one_or_404', ((call) =>
      oneOrMissing({ ...call, self: call.args[0] })) as Native),
    'flask_sqlalchemy.SQLAlchemy().get_or_404': (call) => {
      call.tracer.contract.replies.push({ status: '404' })
      return byKey(call)
    },
  },
}
