import type { Mark } from '../../code'
import { native, objectOf, plain, started, type Thing, unknown } from '../../sign-in/anonymous/things'
import type { Way } from '../../sign-in/anonymous/way'
import type { Annotated, Sight } from './sight'

// Filters and interceptors may ask which annotations stand above the method that a request is for, and above its class.

/** The class that `Open.class` means. */
function className(one: Thing | undefined): string | undefined {
  if (one?.is !== 'started') return undefined
  const { value } = one
  if (value.is === 'type') return value.code.name
  const [typed] = value.is === 'outside' ? (value.types ?? []) : []
  return typed?.type.is === 'named' ? typed.type.name.split('.').at(-1) : undefined
}

/** An annotation with what it was given; the rest is as its type says. */
function annotation(way: Way, { args }: Mark, type: Thing): Thing {
  const home = type.is === 'started' && type.value.is === 'type' ? type.value : undefined
  return objectOf({}, (name) => {
    const given = args.find((one) => (one.name ?? 'value') === name)?.value
    const [usual] = home?.code.methods.find((one) => one.name === name)?.body ?? []
    const value = given ?? (usual?.is === 'return' ? usual.value : undefined)
    const scope = home?.module.scope ?? way.module.scope
    return native(() => (value ? started(way.tracer.evaluate(value, scope), true) : unknown))
  })
}

function bearing(way: Way, sight: Sight, of: keyof Annotated, more: Record<string, Thing>): Thing {
  const find = (type: Thing | undefined) => {
    const name = className(type)
    if (name === undefined) return undefined
    return {
      mark: sight.ask(`@${name} of its ${of}`, ({ annotated }) =>
        annotated[of].find((one) => one.name === name),
      ),
    }
  }
  const get = native(([type = unknown]) => {
    const found = find(type)
    return !found ? unknown : found.mark ? annotation(way, found.mark, type) : plain(null)
  })
  const has = native(([type]) => {
    const found = find(type)
    return found ? plain(found.mark !== undefined) : unknown
  })
  return objectOf({
    ...Object.fromEntries(
      ['getAnnotation', 'getDeclaredAnnotation', 'getMethodAnnotation'].map((name) => [name, get]),
    ),
    ...Object.fromEntries(
      ['isAnnotationPresent', 'hasMethodAnnotation', 'hasAnnotation'].map((name) => [name, has]),
    ),
    ...more,
    '...': unknown,
  })
}

/** `handler` of an interceptor, which is a `HandlerMethod`; its method and its class can be asked for. */
export function handlerOf(way: Way, sight: Sight): Thing {
  const ofClass = native(() => bearing(way, sight, 'type', {}))
  const ofMethod = native(() => bearing(way, sight, 'method', { getDeclaringClass: ofClass }))
  return bearing(way, sight, 'method', {
    getMethod: ofMethod,
    getBeanType: ofClass,
    getBean: native(() => objectOf({ getClass: ofClass, '...': unknown })),
    getResourceMethod: ofMethod,
    getResourceClass: ofClass,
  })
}
