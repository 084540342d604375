import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { allOf, pathIn, plainTextOf, text, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { handlersIn } from '../handler-code'
import { type Router, Routers, routerValue } from '../routes'
import { httpStyle, routerIn } from './served'

// `routegroup.New(http.NewServeMux())` puts groups with middleware of their own before the router of the standard library.

export const group = 'routegroup.Bundle'

const below = (call: Call, outer: Router, path = ''): [Value, Router] => {
  const router = Routers.of(call.tracer).make(httpStyle)
  outer.add({ is: 'router', path, router })
  return [routerValue(group, router), router]
}

/** @param add what the standard library's router does with `GET /users` */
export function routeGroups(add: Native): NonNullable<Knowledge['calls']> {
  const outerOf = ({ tracer, self }: Call) => Routers.of(tracer).behind(self, httpStyle)
  const handle: Native = (call) => {
    const [pattern = unknown, ...handlers] = call.args
    const said = plainTextOf(pattern)
    // Here, `GET /` is that address alone.
    const exact = said !== undefined && /^(?:\S+\s+)?\/$/.test(said) ? text(`${said}{$}`) : pattern
    return add({ ...call, args: [exact, ...handlers] })
  }
  const root: Native = (call) => {
    const [method, handler = unknown] = call.args
    return add({ ...call, args: [text(`${plainTextOf(method) ?? ''} `.trimStart()), handler] })
  }
  return {
    ...each('routegroup.New routegroup.Mount', ((call) => {
      const [mux, path] = call.args
      const outer = routerIn(call.tracer, mux) ?? Routers.of(call.tracer).make(httpStyle, true)
      return below(call, outer, path && pathIn(path))[0]
    }) as Native),
    ...methodsOf([group], {
      ...each('HandleFunc Handle', handle),
      ...each('HandleRoot HandleRootFunc', root),
      HandleFiles: () => unknown,
      Group: (call) => below(call, outerOf(call))[0],
      Mount: (call) => below(call, outerOf(call), pathIn(call.args[0]))[0],
      Use: (call) => {
        outerOf(call).guard(handlersIn(call.args))
        return unknown
      },
      With: (call) => {
        const [made, router] = below(call, outerOf(call))
        router.guard(handlersIn(call.args))
        return made
      },
      Route: (call) => {
        const [made] = below(call, outerOf(call))
        for (const fill of allOf(call.args[0])) call.tracer.call(fill, [made], call.module)
        return unknown
      },
    }),
  }
}
