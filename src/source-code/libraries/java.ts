/*
 * Answers for calls and members of Java's own classes, of stores of data, of MyBatis-Plus and of
 * Lombok's builders. A handler gets the call with its arguments, type arguments and tracer, and
 * gives a value, or undefined where the call is none of its own. Stores carry the type of their
 * rows as a type argument, which `entity` turns into an instance and `many` into a list. Builders
 * are outside values whose `data` is changed in place from call to call, so what they hold depends
 * on the order in which calls are traced.
 */
import { named } from '../code'
import { becomes } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  constant,
  decided,
  eitherOf,
  hole,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { boolean, each, format, integer, number, string } from '../types/basics'
import { javaCollections } from './java-collections'
import { javaJson, jsonText } from './java-json'
import { javaJsonTrees } from './java-json-trees'
import { javaOptionals } from './java-optionals'
import { javaValues } from './java-values'

/** What a store is asked for is of the type that it was declared for. */
const entity = ({ types, self, tracer }: Call): Value => {
  // Type arguments of the call itself go before those of the store it is called on. The first one
  // counts: `JpaRepository<Car, Long>` gives a `Car`, and without a type the result is unknown.
  const [typed] = types.length > 0 ? types : self?.is === 'outside' ? (self.types ?? []) : []
  return typed ? tracer.instance(typed) : unknown
}
/**
 * One instance stands for the rows, and the list is open because their number isn't known.
 */
const many: Native = (call) => list([entity(call)], true)

const repositories =
  'JpaRepository CrudRepository PagingAndSortingRepository ListCrudRepository MongoRepository ReactiveCrudRepository R2dbcRepository PanacheRepository PageableRepository Repository'

/** Comparisons with the request address are decided, since that is known. */
export const compared =
  (test: (whole: string, part: string) => boolean): Native =>
  ({ self, args }) => {
    const sides = [oneOf(self), oneOf(args[0])]
    const [whole, part] = sides.map(plainTextOf)
    // One sure text among the two sides is enough, but both must be readable. With a sure
    // `/api/cars`, `startsWith("/api")` is decided as true; with an unreadable side the result is
    // just some boolean.
    const isAsked = sides.some((one) => one.is === 'text' && one.isSure)
    return isAsked && whole !== undefined && part !== undefined
      ? decided(test(whole, part))
      : shaped({ type: 'boolean' })
  }

const builders = ['StringBuilder', 'StringBuffer']

/** `new StringBuilder("/office").append("/*")` holds all that was added so far; what may not have been is unknown. */
const append: Native = ({ tracer, self, args: [part] }) => {
  const one = oneOf(self)
  // The array is changed in place, so that whoever holds the same builder sees the new part. A
  // part that is added under a condition goes in as unknown, which keeps its place between the
  // others.
  if (one.is === 'outside' && Array.isArray(one.data)) one.data.push(tracer.isCertain ? part : unknown)
  return self
}

const built: Native = ({ self }) => {
  const one = oneOf(self)
  const parts = one.is === 'outside' && Array.isArray(one.data) ? (one.data as Value[]) : undefined
  // At least one part must be readable, or the result is a mere string, as it is for a builder
  // without parts. Otherwise unreadable parts become holes: `/office/` and an unknown part give
  // `/office/` with a hole after it.
  if (!parts?.some((part) => textOf(part) !== undefined)) return shaped(string)
  return text(parts.map((part) => textOf(part) ?? hole('text')).join(''))
}

/** `Answer.builder().code(200).data(users).build()`, which Lombok makes */
const builder: Record<string, Native> = {
  'java.builder()': ({ self, tracer }) => {
    const one = oneOf(self)
    // The type is called once here, so that this chain of calls has an object of its own for the
    // setters to fill.
    return one.is === 'type' ? outside('java.builder', { data: tracer.call(one, [], one.module) }) : unknown
  },
  'java.builder.*': ({ self, data, args }) => {
    const one = oneOf(self)
    const made = one.is === 'outside' ? oneOf(one.data as Value) : unknown
    // `data` is the name of the method that was called. `build` has to be caught before the next
    // line, which would take it for a setter and store a member of that name.
    if (data === 'build') return made
    // `.code(200)` sets the member `code` to 200; the builder is then returned, so that the chain
    // goes on.
    if (made.is === 'object' && typeof data === 'string') made.members.set(data, args[0] ?? unknown)
    return self
  },
}

/** A store of MyBatis-Plus has methods for all that it does alike: `service.list()`, `mapper.selectById(id)`. */
const mybatis: Knowledge['calls'] = {
  ...methodsOf('IService ServiceImpl BaseMapper'.split(' '), {
    ...each('list listByIds listByMap selectList selectBatchIds selectByIds selectByMap', ((call) =>
      many(ofLast(call))) as Native),
    ...each('getById getOne selectById selectOne', ((call) => entity(ofLast(call))) as Native),
    ...each('count selectCount', () => shaped(integer)),
    ...each('insert updateById deleteById deleteBatchIds deleteByIds delete update', () => shaped(integer)),
    ...each(
      'save saveBatch saveOrUpdate saveOrUpdateBatch removeById removeByIds removeBatchByIds remove removeByMap updateBatchById',
      () => shaped({ type: 'boolean' }),
    ),
    // A page is handed in, and comes back filled: `service.page(page, wrapper)` with a bare `Page`, too.
    ...each('page selectPage', ((call) => {
      const one = oneOf(call.args[0])
      // `new Page<>(1, 10)`, `Page page`
      const isTold = one.is === 'instance' && one.typed.type.is === 'named' && one.typed.type.of.length > 0
      // A page that names its rows already, such as `Page<Car>`, comes back as it was handed in. A
      // bare one gets the last type of the store, so with `ServiceImpl<CarMapper, Car>` it becomes
      // a page of `Car`.
      const [of] = isTold ? [] : ofLast(call).types
      return of ? pageOf(call, of) : (call.args[0] ?? unknown)
    }) as Native),
  }),
  // A mapper counts the rows that it has changed, a service says whether there were any.
  ...methodsOf(
    ['IService', 'ServiceImpl'],
    each('update updateById', () => shaped({ type: 'boolean' })),
  ),
}

/**
 * The type of the rows becomes the type argument of `IPage`, where `getRecords` finds it again.
 * The spread keeps the module of the rows' type beside it.
 */
const pageOf = ({ tracer }: Call, of: Typed): Value =>
  tracer.instance({ ...of, type: { is: 'named', name: 'IPage', of: [of.type] } })

/** `ServiceImpl<CarMapper, Car>` names what it holds at the end. */
const ofLast = (call: Call): Call => {
  const types =
    call.types.length > 0 ? call.types : call.self?.is === 'outside' ? (call.self.types ?? []) : []
  // `entity` takes the first type, so the last one has to be the only one left: `CarMapper, Car`
  // becomes `Car`.
  return { ...call, types: types.slice(-1) }
}

/**
 * Tables are spread from top to bottom, and a later entry replaces an earlier one with the same
 * key, so their order matters. The type entry gives the texts made by the JSON writers the schema
 * of a string.
 */
export const javaLibrary: Knowledge = {
  types: { [jsonText]: () => string },
  calls: {
    ...javaValues,
    ...javaJson,
    ...javaCollections,
    ...javaOptionals,
    ...javaJsonTrees,
    ...builder,
    ...each(builders.join(' '), (({ args }) => outside('StringBuilder', { data: [...args] })) as Native),
    ...methodsOf(builders, { append, toString: built }),
    ...methodsOf(['text'], {
      startsWith: compared((whole, part) => whole.startsWith(part)),
      endsWith: compared((whole, part) => whole.endsWith(part)),
      contains: compared((whole, part) => whole.includes(part)),
      equals: compared((whole, part) => whole === part),
      equalsIgnoreCase: compared((whole, part) => whole.toLowerCase() === part.toLowerCase()),
    }),
    ...mybatis,
    ...methodsOf(repositories.split(' '), {
      ...each('findAll findAllById saveAll findAllByOrder listAll list', many),
      ...each('findById save getById getReferenceById getOne saveAndFlush insert update persist', entity),
      ...each('count', () => shaped(integer)),
      ...each('existsById', () => shaped({ type: 'boolean' })),
    }),
    ...each('Map.of ImmutableMap.of Collections.singletonMap', (({ args }) => {
      // Arguments come in pairs, with the key at an even index and its value right after it. A key
      // without a value gets an unknown one.
      const all = args.flatMap((one, index) =>
        index % 2 === 0 ? [{ name: textOf(one), value: args[index + 1] ?? unknown }] : [],
      )
      const made = object(all.flatMap(({ name, value }) => (name ? [[name, value]] : [])))
      // Values whose key can't be read are kept apart. `Map.of("a", 1, key, 2)` has the member
      // `a`, may give 2 for other names, and stays open.
      const others = all.flatMap(({ name, value }) => (name ? [] : [value]))
      return others.length > 0 ? { ...made, each: eitherOf(others), open: true } : made
    }) as Native),
    ...each('List.of Set.of ImmutableList.of ImmutableSet.of Flux.just', (({ args }) =>
      list(args)) as Native),
    // An array that is handed over alone is all of them.
    ...each('Arrays.asList Arrays.stream Stream.of', (({ args }) => {
      const one = oneOf(args[0])
      return args.length === 1 && one.is === 'list' ? one : list(args)
    }) as Native),
    'Objects.requireNonNull': ({ args }) => args[0] ?? unknown,
    // `StringUtils.split(settings.getOpenAddresses(), ",")`
    ...each(
      'StringUtils.split StringUtils.splitPreserveAllTokens StringUtils.splitByWholeSeparator StringUtils.splitByWholeSeparatorPreserveAllTokens StringUtils.tokenizeToStringArray',
      (({ args: [whole, mark] }) => {
        const [said, between] = [plainTextOf(whole), plainTextOf(mark) ?? ',']
        // A separator that is missing or can't be read counts as a comma. Parts are trimmed, so
        // `/login, /health` gives `/login` and `/health`.
        return said === undefined ? unknown : list(said.split(between).map((one) => text(one.trim())))
      }) as Native,
    ),
    // `Kind.valueOf(text)`, of an enumeration of the program
    'any.valueOf': ({ self, tracer }) => {
      const type = oneOf(self)
      // The text doesn't pick out a constant: the result is some instance of the enumeration.
      return type.is === 'type' && type.module.language === 'java' && type.code.sort === 'enum'
        ? tracer.instance({ type: named(type.code.name), module: type.module })
        : undefined
    },
    ...each('Integer.parseInt Integer.valueOf Long.parseLong Long.valueOf', becomes(integer)),
    ...each('Boolean.parseBoolean Boolean.valueOf', becomes(boolean)),
    ...each('Double.parseDouble Double.valueOf Float.parseFloat Float.valueOf', becomes(number)),
    ...each('UUID.randomUUID', () => shaped(format('uuid'))),
    ...each('LocalDateTime.now Instant.now ZonedDateTime.now', () => shaped(format('date-time'))),
    'String.format': ({ args }) => {
      // This is a copy, from which each `%s` or `%d` takes the next argument, from left to right.
      // `/cars/%s` with an unreadable id becomes `/cars/` with a hole after it.
      const rest = args.slice(1)
      const pattern = textOf(args[0])
      return pattern === undefined
        ? shaped(string)
        : text(pattern.replace(/%[sd]/g, () => textOf(rest.shift()) ?? hole('value')))
    },
    ...each('ArrayList LinkedList HashSet LinkedHashSet Lists.newArrayList Sets.newHashSet', (({
      types,
      args,
      tracer,
    }) => {
      // `new ArrayList<>(List.of("/login"))` has what the other one has.
      const one = oneOf(args[0])
      // The items are copied into an array of their own, so that adding to the new list leaves the
      // other one's array as it was.
      if (one.is === 'list') return list([...one.items], one.open)
      // A declared type gives one instance in an open list, as what gets added later isn't known
      // yet. Without a type the list starts out empty.
      return types[0] ? list([tracer.instance(types[0])], true) : list([])
    }) as Native),
    // `new Page<Car>(1, 10)` is handed in, and comes back filled.
    Page: (call) => (call.types[0] ? pageOf(call, call.types[0]) : unknown),
    // The rows of a page
    ...each('any.getRecords any.getContent', (({ self, tracer }) => {
      const one = oneOf(self)
      const type = one.is === 'instance' && one.typed.type.is === 'named' ? one.typed.type.of[0] : undefined
      // The type argument is unwrapped again, so `IPage<Car>` gives an open list with one `Car`.
      // What isn't an instance with a type argument stays unknown.
      return type && one.is === 'instance' ? list([tracer.instance({ ...one.typed, type })], true) : unknown
    }) as Native),
    // `Subject.doAs(user, () -> cars.find(id))` does what it is handed.
    ...each('Subject.doAs Subject.doAsPrivileged Subject.callAs AccessController.doPrivileged', (({
      args,
      tracer,
      module,
    }) => {
      // The function is looked for among all arguments, since its place differs: `Subject.doAs`
      // has the user before it, `AccessController.doPrivileged` has it first.
      const does = args.find((one) => oneOf(one).is === 'function')
      return does ? tracer.call(does, [], module) : unknown
    }) as Native),
    // How many there are, on a page of a package
    ...each('any.getTotal any.getTotalElements any.getTotalPages any.getTotalCount any.getPages', (({
      self,
      module,
    }) =>
      module.language === 'java' && oneOf(self).is === 'instance' ? shaped(integer) : undefined) as Native),
    'any.getMessage': () => shaped(string),
  },
  members: {
    'Boolean.TRUE': () => constant(true),
    'Boolean.FALSE': () => constant(false),
    // `HttpHeaders.IF_MODIFIED_SINCE` is called like that in all packages.
    'HttpHeaders.*': (_, __, name) =>
      /^[A-Z][A-Z_]+$/.test(name)
        ? text(name.toLowerCase().replace(/(?:^|_)[a-z]/g, (one) => one.replace('_', '-').toUpperCase()))
        : undefined,
    'type.builder': (self) =>
      self.is === 'type' && self.code.marks.some(({ name }) => /^(?:Super)?Builder$/.test(name))
        ? outside('java.builder()', { self })
        : undefined,
    // An array stays as long as it was made.
    'list.length': (self) =>
      self.is === 'list' && !self.open
        ? { is: 'constant', value: self.items.length, isSure: true }
        : shaped(integer),
  },
}
