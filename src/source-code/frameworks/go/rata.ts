import type { Native } from '../../program/natives'
import { list, membersOf, pathIn, plainTextOf, unknown } from '../../program/values'
import { colons } from '../path-styles'
import { Routers, routerValue } from '../routes'
import { readHandler } from './served'

const style = colons()

/** `rata.NewRouter(rata.Routes{{Path: "/teams/:name", Method: "GET", Name: "ShowTeam"}}, rata.Handlers{"ShowTeam": show})` */
const build: Native = ({ tracer, args: [routes = unknown, handlers], module, line }) => {
  const router = Routers.of(tracer).make(style, true)
  for (const one of tracer.itemsOf(routes)) {
    const said = membersOf(one)
    const method = plainTextOf(said.get('Method'))?.toUpperCase()
    if (!method) continue
    const handler = membersOf(handlers).get(plainTextOf(said.get('Name')) ?? '') ?? unknown
    const route = {
      method,
      path: pathIn(said.get('Path')),
      module,
      line,
      handlers: [handler],
      read: readHandler,
    }
    router.add({ is: 'route', route })
  }
  return list([routerValue('http.Handler', router), unknown])
}

export const rata: Record<string, Native> = {
  'rata.NewRouter': build,
  'rata.Routes': ({ args }) => args[0],
}
