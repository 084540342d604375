import { becomes } from '../program/builtins'
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import {
  decided,
  hole,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { each, format, integer, string } from '../types/basics'
import { javaJson } from './java-json'

/** What a store is asked for is of the type that it was declared for. */
const entity = ({ types, self, tracer }: Call): Value => {
  const [typed] = types.length > 0 ? types : self?.is === 'outside' ? (self.types ?? []) : []
  return typed ? tracer.instance(typed) : unknown
}
const many: Native = (call) => list([entity(call)], true)

const repositories =
  'JpaRepository CrudRepository PagingAndSortingRepository ListCrudRepository MongoRepository ReactiveCrudRepository R2dbcRepository PanacheRepository PageableRepository Repository'

/** Who looks at the address that is asked for gets an answer. */
export const compared =
  (test: (whole: string, part: string) => boolean): Native =>
  ({ self, args }) => {
    const sides = [oneOf(self), oneOf(args[0])]
    const [whole, part] = sides.map(plainTextOf)
    const isAsked = sides.some((one) => one.is === 'text' && one.isSure)
    return isAsked && whole !== undefined && part !== undefined
      ? decided(test(whole, part))
      : shaped({ type: 'boolean' })
  }

const builders = ['StringBuilder', 'StringBuffer']

/** `new StringBuilder("/office").append("/*")` holds all that was added so far; what may not have been is unknown. */
const append: Native = ({ tracer, self, args: [part] }) => {
  const one = oneOf(self)
  if (one.is === 'outside' && Array.isArray(one.data)) one.data.push(tracer.isCertain ? part : unknown)
  return self
}

const built: Native = ({ self }) => {
  const one = oneOf(self)
  const parts = one.is === 'outside' && Array.isArray(one.data) ? (one.data as Value[]) : undefined
  if (!parts?.some((part) => textOf(part) !== undefined)) return shaped(string)
  return text(parts.map((part) => textOf(part) ?? hole('text')).join(''))
}

export const javaLibrary: Knowledge = {
  calls: {
    ...javaJson,
    ...each(builders.join(' '), (({ args }) => outside('StringBuilder', { data: [...args] })) as Native),
    ...methodsOf(builders, { append, toString: built }),
    ...methodsOf(['text'], {
      startsWith: compared((whole, part) => whole.startsWith(part)),
      endsWith: compared((whole, part) => whole.endsWith(part)),
      contains: compared((whole, part) => whole.includes(part)),
      equals: compared((whole, part) => whole === part),
      equalsIgnoreCase: compared((whole, part) => whole.toLowerCase() === part.toLowerCase()),
    }),
    ...methodsOf(repositories.split(' '), {
      ...each('findAll findAllById saveAll findAllByOrder listAll list', many),
      ...each('findById save getById getReferenceById getOne saveAndFlush insert update persist', entity),
      ...each('count', () => shaped(integer)),
      ...each('existsById', () => shaped({ type: 'boolean' })),
    }),
    ...each('Map.of Collections.singletonMap', (({ args }) => {
      const names = args.flatMap((one, index) => (index % 2 === 0 ? [textOf(one)] : []))
      const made = object(
        names.flatMap((name, index) => (name ? [[name, args[2 * index + 1] ?? unknown]] : [])),
      )
      return names.includes(undefined) ? { ...made, open: true } : made
    }) as Native),
    ...each('List.of Set.of Flux.just', (({ args }) => list(args)) as Native),
    // An array that is handed over alone is all of them.
    ...each('Arrays.asList Arrays.stream Stream.of', (({ args }) => {
      const one = oneOf(args[0])
      return args.length === 1 && one.is === 'list' ? one : list(args)
    }) as Native),
    ...each(
      'Optional.of Optional.ofNullable Mono.just Uni.createFrom().item Objects.requireNonNull',
      (({ args }) => args[0] ?? unknown) as Native,
    ),
    ...each('Integer.parseInt Integer.valueOf Long.parseLong Long.valueOf', becomes(integer)),
    ...each('UUID.randomUUID', () => shaped(format('uuid'))),
    ...each('LocalDateTime.now Instant.now ZonedDateTime.now', () => shaped(format('date-time'))),
    'String.format': ({ args }) => {
      const rest = args.slice(1)
      const pattern = textOf(args[0])
      return pattern === undefined
        ? shaped(string)
        : text(pattern.replace(/%[sd]/g, () => textOf(rest.shift()) ?? hole('value')))
    },
    ...each('ArrayList LinkedList HashSet LinkedHashSet', (({ types, args, tracer }) => {
      // `new ArrayList<>(List.of("/login"))` has what the other one has.
      const one = oneOf(args[0])
      if (one.is === 'list') return list([...one.items], one.open)
      return types[0] ? list([tracer.instance(types[0])], true) : list([])
    }) as Native),
    ...each('HashMap LinkedHashMap TreeMap', (({ types, tracer }) => ({
      is: 'object',
      members: new Map(),
      ...(types[1] && { each: tracer.instance(types[1]) }),
    })) as Native),
    'object.put': ({ self, args }) => {
      const [one, name] = [oneOf(self), textOf(args[0])]
      if (one.is !== 'object') return unknown
      if (name === undefined) one.open = true
      else one.members.set(name, args[1] ?? unknown)
      return unknown
    },
    'any.getMessage': () => shaped(string),
  },
  members: {
    // An array stays as long as it was made.
    'list.length': (self) =>
      self.is === 'list' && !self.open
        ? { is: 'constant', value: self.items.length, isSure: true }
        : shaped(integer),
  },
}
