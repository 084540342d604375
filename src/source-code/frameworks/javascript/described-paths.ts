/*
 * Turns a folder of modules into routes: `pathsBelow` finds the modules below the folder, derives
 * an address from each file's path and adds a route for each HTTP method the module exports or its
 * default function gives back. Nothing is read at that point. Only when a route's `read` runs does
 * `notePromised` copy the description into the contract, and then the handlers are followed by the
 * `read` that was passed in.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { plainValue, withNulls } from '../../libraries/written-schemas'
import { joined } from '../../program/links/paths'
import type { Native } from '../../program/natives'
import { hasHole, itemsOf, membersOf, plainTextOf, textOf, unknown } from '../../program/values'
import { binary } from '../../types/basics'
import { handlersIn } from '../handler-code'
import type { PathStyle } from '../path-styles'
import { keepPromises } from '../replies'
import { type Reading, Routers } from '../routes'

/** Which server it is may be a setting: `${url.protocol}//${url.host}/v2`. */
const beforePath = /^(?:\w+:|\u0001[^\u0002]*\u0002:?)\/\/[^/]*/

const methods = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD']

/**
 * `initialize({ app, apiDoc, paths: './paths' })`: each file below that folder answers its own place, and says what in
 * the words of an API's description.
 */
export const pathsBelow =
  (style: PathStyle, read: (reading: Reading) => void): Native =>
  ({ tracer, args, module }) => {
    const said = membersOf(args[0])
    const folder = joined('', plainTextOf(said.get('paths')) ?? '')
    const about = membersOf(said.get('apiDoc'))
    const [server] = itemsOf(about.get('servers'))
    const whole = textOf(membersOf(server).get('url')) ?? textOf(about.get('basePath')) ?? ''
    const place = whole.replace(beforePath, '')
    if (!folder) return unknown
    const router = Routers.of(tracer).make(style)
    // The router is hung below the app while still empty; the loop fills that same object. A base
    // path that still has a hole counts as none.
    Routers.of(tracer)
      .behind(said.get('app'), style)
      .add({ is: 'router', path: hasHole(place) ? '' : place, router })
    for (const path of tracer.program.paths) {
      // The slash after the folder keeps `paths-old/a.ts` from counting as a file of `paths`.
      const other = path.startsWith(`${folder}/`) ? tracer.program.module(path) : undefined
      if (!other) continue
      // With the folder `paths`, `paths/users/index.ts` becomes `/users`, `paths/users/{id}.ts`
      // becomes `/users/{id}`, and `paths/index.ts` becomes the empty path.
      const own = path.slice(folder.length).replace(/(?:\/index)?\.\w+$/, '')
      const made = tracer.names.exported(other, 'default', 'value')
      // A default export that is a function is called without arguments for the operations it
      // returns; a method exported by name wins over one of these.
      const given = made?.is === 'function' ? tracer.call(made, [], module) : undefined
      for (const method of methods) {
        const value = tracer.names.exported(other, method, 'value') ?? membersOf(given).get(method)
        if (!value) continue
        const handlers = handlersIn([value])
        // A method may be a list of handlers, and the last one gives the route its line.
        const last = handlers.at(-1)
        const line = last?.is === 'function' ? last.code.line : 1
        const doc = plainValue(tracer.member(value, 'apiDoc', other))
        const follow = (reading: Reading) => {
          notePromised(reading, recordOf(doc), about.has('security'))
          keepPromises(reading.contract, () => read(reading))
        }
        router.add({
          is: 'route',
          route: {
            method,
            path: own.replace(/\{(\w+)\}/g, ':$1'),
            module: other,
            line,
            handlers,
            read: follow,
          },
        })
      }
    }
    return unknown
  }

/** What `multer` makes of an uploaded file is described as that: `{ originalname, mimetype, buffer }`. */
function withFiles(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(withFiles)
  if (!isRecord(schema)) return schema
  // An object schema with both properties is replaced as a whole; others are rebuilt key by key,
  // so that files nested in `properties` or `items` are found too.
  const { originalname, mimetype } = recordOf(schema.properties)
  if (originalname && mimetype) return binary
  return Object.fromEntries(Object.entries(schema).map(([name, one]) => [name, withFiles(one)]))
}

export function notePromised({ contract }: Reading, said: JsonObject, asksAll: boolean): void {
  const doc = recordOf(withNulls(said))
  if (typeof doc.description === 'string') contract.description = doc.description
  if (typeof doc.summary === 'string') contract.summary = doc.summary
  const asking = listOf(doc.security).flatMap((one) => Object.keys(recordOf(one)))
  // `[{ bearerAuth: [] }]` gives the name `bearerAuth` and asks for a sign-in; a name like
  // `optionalBearer` doesn't.
  if (asking.some((one) => /bearer/i.test(one) && !/optional/i.test(one))) contract.signedIn('bearerAuth')
  // Security handlers only run where the description has `security`.
  else if (isRecord(doc.responses) && !('security' in doc) && !asksAll) contract.isOpen = true
  const inputs = {
    query: contract.query,
    path: contract.path,
    header: contract.header,
    cookie: contract.cookie,
  }
  for (const one of listOf(doc.parameters).map(recordOf)) {
    // A parameter whose `in` is none of the four, such as `body`, is passed over.
    const input = inputs[one.in as keyof typeof inputs]
    if (!input || typeof one.name !== 'string') continue
    const part = input.get(one.name)
    part.schema = recordOf(one.schema)
    part.required = one.required === true
  }
  for (const [mediaType, media] of Object.entries(recordOf(recordOf(doc.requestBody).content))) {
    contract.bodyAs(mediaType).schema = recordOf(withFiles(recordOf(media).schema))
  }
  for (const [status, answer] of Object.entries(recordOf(doc.responses))) {
    // Only the first media type of an answer is noted; an answer without content keeps its status
    // and description alone.
    const [content] = Object.entries(recordOf(recordOf(answer).content))
    const schema = recordOf(content?.[1]).schema
    const description = recordOf(answer).description
    contract.replies.push({
      status,
      ...(typeof description === 'string' && { description }),
      ...(content && { mediaType: content[0], schema: isRecord(schema) ? schema : {} }),
    })
  }
}
