/*
 * Tells the tracer what calls on Doctrine's managers and repositories give. `getRepository` hands
 * out an outside value that carries its class argument as data, and the finders read it back to
 * give an instance of that class or an open list of it. A repository class of the program carries
 * no such data, so its entity is read out of its constructor. Magic finders are answered only
 * where the rest of their name is a field of the entity.
 */
import { named } from '../../code'
import { type Call, methodsOf, type Native } from '../../program/natives'
import { type Located, oneOf, outside, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

// What Doctrine finds: `$manager->getRepository(Order::class)->findBy([…])`.

const repository = 'symfony.Repository'

const oneOfType = ({ code, module }: Located<'type'>): Value => ({
  is: 'instance',
  typed: { type: named(code.name), module },
})

/** What a repository holds, as its type says in a comment or in its constructor. */
function found({ self, tracer }: Call): Value | undefined {
  const one = oneOf(self)
  if (one.is === 'outside') {
    const type = one.data as Value | undefined
    return type?.is === 'type' ? oneOfType(type) : undefined
  }
  // `parent::__construct($registry, User::class)`
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return undefined
  // The body is searched as JSON text for its first mention of a type, and that name is looked up
  // from the module of the repository. Without a constructor the text is `[]`, which gives no name
  // and so no entity.
  const maker = JSON.stringify(meaning.code.methods.find(({ name }) => name === 'constructor')?.body ?? [])
  const name = /"is":"type","type":\{"is":"named","name":"(\w+)"/.exec(maker)?.[1]
  const type = name ? tracer.names.find(meaning.module, name, 'type') : undefined
  return type?.is === 'type' ? oneOfType(type) : undefined
}

/** `findOneByEmail($email)` is there for each field; others are methods of the program's own. */
function isFieldOf({ self }: Call, name: string): boolean {
  const one = oneOf(self)
  const type = one.is === 'outside' ? (one.data as Value | undefined) : undefined
  return type?.is === 'type' && (name === 'id' || type.code.fields.some((field) => field.name === name))
}

export const repositoryCalls: Record<string, Native> = {
  ...each('EntityManagerInterface.getRepository ManagerRegistry.getRepository', (({ args }) =>
    outside(repository, { data: args[0] })) as Native),
  ...methodsOf([repository, 'ServiceEntityRepository'], {
    ...each('find findOneBy', ((call) => found(call) ?? unknown) as Native),
    ...each('findAll findBy', ((call) => ({
      is: 'list',
      items: [found(call) ?? unknown],
      open: true,
    })) as Native),
  }),
  [`${repository}.*`]: (call) => {
    const name = String(call.data)
    // `findOneByEmail` gives `One` and `Email`, so field `email` is checked and one instance comes
    // back; `findByStatus` has no `One` and gives an open list.
    const [, one, field] = /^find(One)?By([A-Z]\w*)$/.exec(name) ?? []
    if (field && isFieldOf(call, field[0]!.toLowerCase() + field.slice(1)))
      return one ? found(call) : { is: 'list', items: [found(call) ?? unknown], open: true }
    return outside(`${repository}.${name}()`, { args: call.args, ...(call.self && { self: call.self }) })
  },
  'EntityManagerInterface.find': (call) =>
    found({ ...call, self: outside(repository, { data: call.args[0] }) }) ?? unknown,
}
