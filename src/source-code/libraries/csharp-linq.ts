import { reduced, tested } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native, type Property } from '../program/natives'
import {
  constant,
  eitherOf,
  isKnown,
  list,
  oneOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, integer, number, string } from '../types/basics'

// Lists and dictionaries of C#, how programs fill them, and what its queries make of them.

const lists =
  'List HashSet LinkedList Queue Stack Collection ObservableCollection SortedSet ConcurrentBag ConcurrentQueue'
const maps = 'Dictionary SortedDictionary ConcurrentDictionary SortedList'

/** `new List<Car>()` knows what it will hold; one that says nothing of that leaves it to what is added. */
const madeList: Native = ({ tracer, types: [type], args: [from] }) => {
  const given = from ? oneOf(from) : undefined
  const items = given && /^(?:list|instance)$/.test(given.is) ? tracer.itemsOf(from!) : []
  const held = type && tracer.instance(type)
  return list(items.length > 0 || !held ? items : [held], true)
}

const madeMap: Native = ({ tracer, types: [, type], args: [from] }) => {
  const given = oneOf(from)
  const held = type && tracer.instance(type)
  return {
    is: 'object',
    members: new Map(given.is === 'object' ? given.members : []),
    ...(isKnown(held) && { each: held }),
    doubts: tracer.doubts,
  }
}

const typeOf = (one: Value): string | undefined => {
  const typed: Typed | undefined =
    one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
  return typed?.type.is === 'named' ? typed.type.name : undefined
}

/** What is added says more than the type that a list holds: `cars.Add(new Car { Data = found })` */
const add: Native = ({ self, args: [added = unknown] }) => {
  const one = oneOf(self)
  if (one.is !== 'list') return undefined
  const [first] = one.items
  const isAlike =
    first?.is === 'instance' && typeOf(first) !== undefined && typeOf(first) === typeOf(oneOf(added))
  if (isAlike) one.items[0] = added
  else one.items.push(added)
  return constant(null)
}

const itemsOf = ({ tracer, self = unknown }: Call): Value[] => tracer.itemsOf(self)

const byKey = new WeakMap<Value, Value>()
const called = ({ tracer, module }: Call, change: Value | undefined, args: Value[]): Value | undefined =>
  change?.is === 'function' ? tracer.call(change, args, module) : undefined

/** `cars.GroupBy(car => car.Color)`: each group is a list that has the key, too. */
const grouped: Native = (call) => {
  const [key, change, result] = call.args
  const items = itemsOf(call)
  const changed = change?.is === 'function' && change.code.parameters.length === 1
  const held = changed ? items.map((one) => called(call, change, [one]) ?? unknown) : items
  const group = list(held, true)
  const by = eitherOf(items.flatMap((one) => called(call, key, [one]) ?? []))
  byKey.set(group, by)
  // `GroupBy(car => car.Color, (color, cars) => new { color, Count = cars.Count() })`
  const made = called(call, changed ? result : change, [by, group])
  return list([made ?? group], true)
}

/** What all of them have in common: `cars.Max(car => car.Price)`. */
const chosen: Native = (call) => {
  const items = itemsOf(call)
  const [change] = call.args
  return eitherOf(change ? items.flatMap((one) => called(call, change, [one]) ?? []) : items)
}

/** `cars.ToDictionary(car => car.Id, car => car.Name)` */
const toMap: Native = (call) => {
  const [, change] = call.args
  const items = itemsOf(call)
  const held = eitherOf(items.map((one) => called(call, change, [one]) ?? one))
  return { is: 'object', members: new Map(), ...(isKnown(held) ? { each: held } : { open: true }) }
}

/** `cars.Join(owners, car => car.OwnerId, owner => owner.Id, (car, owner) => new { car, owner })` */
const joined =
  (isGroup: boolean): Native =>
  (call) => {
    const [other = unknown, , , result] = call.args
    const [own = unknown] = itemsOf(call)
    const [theirs = unknown] = call.tracer.itemsOf(other)
    return list([called(call, result, [own, isGroup ? list([theirs], true) : theirs]) ?? unknown], true)
  }

/** `owners.SelectMany(owner => owner.Cars, (owner, car) => new { owner.Name, car })` */
const flattened: Native = (call) => {
  const [change, result] = call.args
  const all = itemsOf(call).flatMap((one) => {
    const inner = called(call, change, [one])
    const items = inner ? call.tracer.itemsOf(inner) : [unknown]
    return result ? items.map((item) => called(call, result, [one, item]) ?? unknown) : items
  })
  return list(all, true)
}

const withOthers: Native = (call) =>
  list(
    [
      ...itemsOf(call),
      ...call.args.flatMap((one) => (oneOf(one).is === 'function' ? [] : call.tracer.itemsOf(one))),
    ],
    true,
  )

const ofType: Native = ({ tracer, types: [type], self }) =>
  type ? list([tracer.instance(type)], true) : self

const same = tested(({ self }) => self)

/** `connection.QueryAsync<Car, Owner, Car>(…)` gives what is named last. */
const one: Native = ({ tracer, types }) => (types.length > 0 ? tracer.instance(types.at(-1)!) : undefined)
const listed: Native = ({ tracer, types }) =>
  types.length > 0 ? list([tracer.instance(types.at(-1)!)], true) : undefined

export const linq: Pick<Knowledge, 'calls' | 'members'> = {
  calls: {
    ...each(lists, madeList),
    ...each(maps, madeMap),
    ...methodsOf<Native>(['list'], {
      ...each('Add Enqueue Push Append Prepend', add),
      GroupBy: grouped,
      ...each('Max Min MaxAsync MinAsync Sum SumAsync', chosen),
      ...each('Average AverageAsync', () => shaped(number)),
      Aggregate: reduced,
      ...each('ToDictionary ToDictionaryAsync ToImmutableDictionary ToFrozenDictionary', toMap),
      Join: joined(false),
      GroupJoin: joined(true),
      SelectMany: flattened,
      ...each('Concat Union Zip', withOthers),
      ...each('OfType Cast', ofType),
      Chunk: ({ self = unknown }) => list([self], true),
      ...each(
        'ThenByDescending TakeWhile SkipWhile TakeLast SkipLast Reverse Except Intersect DistinctBy ExceptBy IntersectBy UnionBy Order OrderDescending DefaultIfEmpty ToHashSet ToHashSetAsync ToImmutableList ToImmutableArray ToImmutableHashSet ToFrozenSet AsReadOnly AsSplitQuery AsSingleQuery AsNoTrackingWithIdentityResolution AsTracking AsAsyncEnumerable AsParallel ThenInclude IgnoreQueryFilters IgnoreAutoIncludes TagWith TagWithCallSite FromSqlRaw FromSqlInterpolated FromSql GetRange FindAll ToImmutableSortedSet',
        same,
      ),
      ...each(
        'ElementAt ElementAtOrDefault MaxBy MinBy FindLast LastAsync LastOrDefaultAsync Dequeue Peek Pop',
        tested((call) => itemsOf(call)[0] ?? unknown),
      ),
      ...each(
        'LongCountAsync FindIndex IndexOf ExecuteUpdateAsync ExecuteDeleteAsync ExecuteUpdate ExecuteDelete',
        () => shaped(integer),
      ),
      ...each(
        'AllAsync ContainsAsync SequenceEqual Exists TrueForAll',
        tested(() => shaped(boolean)),
      ),
    }),
    // Of stores whose tables are named by their types, and of what reads rows into these
    ...each('any.Set any.Query any.QueryAsync any.SqlQuery any.SqlQueryRaw any.GetCollection', listed),
    ...each(
      'any.Find any.FindAsync any.Load any.LoadAsync any.QueryFirst any.QueryFirstAsync any.QueryFirstOrDefault any.QueryFirstOrDefaultAsync any.QuerySingle any.QuerySingleAsync any.QuerySingleOrDefault any.QuerySingleOrDefaultAsync any.ExecuteScalar any.ExecuteScalarAsync any.GetFromJsonAsync any.ReadFromJsonAsync',
      one,
    ),
    ...each('any.SaveChangesAsync any.SaveChanges', () => shaped(integer)),
    'any.ToString': ({ self }) => (self?.is === 'text' ? self : shaped(string)),
  },
  members: {
    'list.Key': (self) => byKey.get(oneOf(self)),
    ...each('Task.CompletedTask ValueTask.CompletedTask', (() => constant(null)) as Property),
  },
}
