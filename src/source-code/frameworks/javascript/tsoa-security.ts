import { parse as parseJsonc } from 'jsonc-parser'
import { recordOf } from '../../../base/record'
import { strategySaid } from '../../libraries/script-sessions'
import type { Guard, SignIn } from '../../program/contract'
import { foldersAbove, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import {
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  type Value,
} from '../../program/values'
import { End } from '../../sign-in/anonymous/ends'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { plain } from '../../sign-in/anonymous/things'
import type { HandsOver } from '../../sign-in/anonymous/way'
import { waysThrough } from '../../sign-in/anonymous/ways'
import type { Reading } from '../routes'
import { expressRequest } from './anonymous/express-request'
import { scripts } from './anonymous/scripts'

// `@Security('jwt')` only names a way to sign in. A function of the program reads the credentials:
// `expressAuthentication(request, 'jwt', scopes)`, in the file that `tsoa.json` names.

/** What `tsoa.json` says, and the folder that it stands in. */
export function tsoaSettings({ program }: Tracing, { path }: Module) {
  for (const folder of foldersAbove(path)) {
    const text = program.settings.get(within(folder, 'tsoa.json'))
    if (text === undefined) continue
    const { routes, spec } = recordOf(parseJsonc(text))
    return { folder, routes: recordOf(routes), spec: recordOf(spec) }
  }
  return undefined
}

function authenticating(tracer: Tracing, module: Module): Located<'function'> | undefined {
  const { folder = '', routes = {} } = tsoaSettings(tracer, module) ?? {}
  const file = routes.authenticationModule
  if (typeof file !== 'string') return undefined
  const path = within(folder, file.replace(/^\.\//, '').replace(/\.[jt]s$/, ''))
  const home = tracer.program.module(`${path}.ts`) ?? tracer.program.module(`${path}.js`)
  const found = home && oneOf(tracer.names.find(home, 'expressAuthentication', 'value'))
  return found?.is === 'function' ? found : undefined
}

const handing =
  (name: string): HandsOver =>
  (way, asked) => {
    const { request } = expressRequest(way, asked)
    return {
      request,
      args: () => [request, plain(name), { is: 'list', items: [] }],
      answer: () => new End('passed'),
    }
  }

function waysOf({ tracer, contract, path, route }: Reading, name: string): readonly SignIn[] {
  const authenticate = authenticating(tracer, route.module)
  if (!authenticate) return []
  const asked = { method: contract.method, path: path.replace(/\{[^}]*\}|:\w+/g, '1') }
  const ways = waysThrough(tracer, {
    language: scripts,
    handOver: handing(name),
    asked,
    functions: [authenticate, outside('passes', { data: true })],
    hasHandler: true,
  })
  const { does, by, or = [] } = judgeHandler(tracer, scripts, ways)
  if (does !== 'asks') return []
  // `if (!request.user) reject(…)`: a strategy of that name has found out who that is.
  return by ? [by, ...or] : strategySaid(tracer, name)
}

/** What all requests meet first: any of these ways will do. */
export function askedBySecurity(reading: Reading, said: readonly (Value | undefined)[]): Guard {
  const names = said.map((one) => plainTextOf(one) ?? onlyName(one))
  const found = names.map((name) => (name === undefined ? [] : waysOf(reading, name)))
  const [by, ...or] = found.flat()
  return { does: 'asks', ...(by && { by, or }) }
}

/** `@Security({ jwt: ['admin'] })`; with more names, all of them are needed. */
function onlyName(value: Value | undefined): string | undefined {
  const [name, ...others] = membersOf(value).keys()
  return others.length === 0 ? name : undefined
}
