import { type Call, methodsOf, type Native } from '../../program/natives'
import { type Outside, outside, pathIn, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { dashed } from '../dashed'
import { joinPaths } from '../routes'

// `JsonApiRoute::server('v1')->resources(…)`: each resource has all operations, and relationships below them.

/** What an action of a controller answers: its name, its method and its path. */
export type Action = [action: string, method: string, path: string]

/** Where actions stand, and the resource that they belong to. */
interface Place {
  call: Call
  all: string
  one: string
}
const placeOf = ({ self }: Call) => (self as Outside).data as Place

/**
 * @param add adds the operations of a resource, whether its controller has them or a package
 * @param variableOf what one of these is called in an address
 */
export function jsonApiCalls(
  add: (call: Call, actions: readonly Action[]) => Outside,
  variableOf: (part: string) => string,
): Record<string, Native> {
  const resource: Native = (call) => {
    const all = pathIn(call.args[0])
    const one = `${all}/{${variableOf(all)}}`
    const made = add(call, [
      ['index', 'GET', all],
      ['store', 'POST', all],
      ['show', 'GET', one],
      ['update', 'PATCH', one],
      ['destroy', 'DELETE', one],
    ])
    return { ...made, data: { ...(made.data as object), call, all, one } }
  }
  const relationship =
    (isMany: boolean): Native =>
    (call) => {
      const name = dashed(pathIn(call.args[0])).replaceAll('_', '-')
      const { one } = placeOf(call)
      const itself = `${one}/relationships/${name}`
      // What a controller does with a resource says nothing of these.
      return add({ ...call, args: [] }, [
        ['related', 'GET', `${one}/${name}`],
        ['show', 'GET', itself],
        ['update', 'PATCH', itself],
        ...(isMany
          ? ([
              ['attach', 'POST', itself],
              ['detach', 'DELETE', itself],
            ] satisfies Action[])
          : []),
      ])
    }
  const within =
    (path: string): Native =>
    (call) => {
      const { tracer, args, module, self } = call
      const place = placeOf(call)
      const before = args.length > 1 ? pathIn(args[0]) : ''
      const data: Place = before
        ? { ...place, all: joinPaths(place.all, before), one: joinPaths(place.one, before) }
        : place
      tracer.call(args.at(-1) ?? unknown, [outside(path, { data })], module)
      return self
    }
  const verbs = ['get', 'post', 'put', 'patch', 'delete']
  const action =
    (method: string): Native =>
    (call) => {
      const { call: owner, all } = placeOf(call)
      const [name, said] = call.args.map(pathIn)
      const own = said ?? name!.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase())
      add({ ...call, args: owner.args }, [[own, method, joinPaths(all, name!)]])
      return call.self
    }
  return {
    'JsonApiRoute.server': () => outside('laravel.Around', { data: { prefix: '', guards: [] } }),
    'laravel.Server.resource': resource,
    'laravel.Resource.relationships': within('laravel.Relationships'),
    'laravel.Resource.actions': within('laravel.Actions'),
    'laravel.Relationships.hasOne': relationship(false),
    'laravel.Relationships.hasMany': relationship(true),
    ...methodsOf(['laravel.Actions'], {
      ...Object.fromEntries(verbs.map((name) => [name, action(name.toUpperCase())])),
      withId: (call) => {
        const { one } = placeOf(call)
        return outside('laravel.Actions', { data: { ...placeOf(call), all: one } })
      },
      ...each('name middleware', ({ self }: Call): Value | undefined => self),
    }),
  }
}
