/*
 * Builds routers from an API description instead of from route calls in the code. The natives at
 * the end catch the calls of packages that work this way and hand their arguments to routerFor. It
 * finds the document, brings it to one version, and looks up for each operation the module and
 * function that answer it. Each route gets a callback that first notes what the description
 * promises and then lets the framework's reader follow the handler within keepPromises. Operations
 * without a handler still become routes, placed at the line of the call.
 */
import { load } from 'js-yaml'
import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { listOperations } from '../../../openapi/path-item'
import { dereference, follow } from '../../../openapi/references/resolve-reference'
import { upgradeFrom20To30 } from '../../../openapi/upgrade/from-20-to-30'
import { upgradeFrom30To31 } from '../../../openapi/upgrade/from-30-to-31'
import { plainValue } from '../../libraries/written-schemas'
import { foldersAbove, joined } from '../../program/links/paths'
import type { Call, Native, Tracing } from '../../program/natives'
import {
  constant,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { PathStyle } from '../path-styles'
import { keepPromises } from '../replies'
import { type Reading, type Router, Routers, routerValue } from '../routes'
import { notePromised } from './described-paths'

// The description of an API names the file and the function that answer each of its operations.

const namesFile = /^x-(?:[\w-]+-)?router-controller$|^x-eov-operation-handler$/
const namesFunction = /^x-eov-operation-id$/

/**
 * The first match in the order of the parts wins, so a file named by the operation goes before one
 * named by its whole path. Values that aren't text are skipped.
 */
const said = (parts: readonly JsonObject[], name: RegExp): string | undefined =>
  parts
    .flatMap((part) => Object.entries(part))
    .flatMap(([key, value]) => (name.test(key) && typeof value === 'string' ? [value] : []))[0]

/** Where it is looked for by default. */
const usual = ['api/swagger/swagger.yaml', 'api/openapi.yaml']

/** `'./api/swagger.yaml'`, however the code reads it */
const named = /['"`]([^'"`\n]+\.(?:ya?ml|json))['"`]/g

/** The description that the code hands over, or one that its file names. */
function documentIn({ program }: Tracing, { path }: Module, values: readonly Value[]): JsonObject {
  // A value counts only if it has at least one path, so options passed beside the document are
  // passed over. After that come the file names written in the calling module, and then the usual
  // ones.
  for (const value of values) {
    const plain = plainValue(value)
    if (isRecord(plain) && Object.keys(recordOf(plain.paths)).length > 0) return plain
  }
  const read = (file: string) => program.excerpt(file, 1, Number.POSITIVE_INFINITY)
  const names = Array.from(read(path).matchAll(named), ([, name]) => name!)
  for (const name of [...names, ...usual]) {
    for (const folder of foldersAbove(path)) {
      const text = read(joined(folder, name.replace(/^\/+/, '')) ?? '')
      try {
        // `json` lets a repeated key override the earlier one, where the parser would otherwise
        // throw and the whole description would be lost.
        const found = text && load(text, { json: true })
        if (isRecord(found) && isRecord(found.paths)) return found
      } catch {
        // It is being edited.
      }
    }
  }
  // An empty document leads to a router without routes, so callers need no case for a missing
  // description.
  return {}
}

const current = (document: JsonObject): JsonObject => {
  // The steps build on each other: 2.0 becomes 3.0, then 3.1. If one fails, the document is used
  // as it was written.
  try {
    return upgradeFrom30To31(upgradeFrom20To30(document))
  } catch {
    return document
  }
}

/** `{ controllers: ['./api/controllers'] }`, `{ routing: { controllers } }` */
function foldersIn(values: readonly Value[], depth = 0): string[] {
  // Searches settings within settings, at most three levels deep, which also ends the search in
  // objects that contain themselves. `{ routing: { controllers: './api' } }` is found on the
  // second level.
  return values.map(oneOf).flatMap((one) => {
    if (one.is !== 'object' || depth > 2) return []
    return [...one.members].flatMap(([name, value]) =>
      /^(?:controllers|operationHandlers)$/.test(name)
        ? (value.is === 'list' ? value.items : [value]).flatMap((folder) => plainTextOf(folder) ?? [])
        : foldersIn([value], depth + 1),
    )
  })
}

function answering({ program, names }: Tracing, from: Module, folders: readonly string[], file: string) {
  // Folders are tried in the order given, each against all folders above the calling module, since
  // a relative path may start at the root of the program. For `users` it looks for `users.js`,
  // `users.ts` and then the index files.
  for (const folder of folders) {
    for (const above of foldersAbove(from.path)) {
      const place = joined(above, `${folder.replace(/^\/+/, '')}/${file}`)
      const path =
        place &&
        ['.js', '.ts', '/index.js', '/index.ts'].map((end) => place + end).find((one) => program.has(one))
      const module = path ? program.module(path) : undefined
      if (module) return { module, find: (name: string) => names.exported(module, name, 'value') }
    }
  }
  return undefined
}

/** All that the description names. */
function routerFor(
  { tracer, module, line }: Pick<Call, 'tracer' | 'module' | 'line'>,
  values: readonly Value[],
  style: PathStyle,
  read: (reading: Reading) => void,
): Router {
  const document = current(documentIn(tracer, module, values))
  // Folders from the settings come first, so the usual ones serve only where those lack the file.
  const folders = [...foldersIn(values), 'controllers', 'api/controllers', 'src/controllers']
  const router = Routers.of(tracer).make(style)
  const [server] = listOf(document.servers)
  // Only the path of the first server matters: the host is cut off and `/v1/` becomes `/v1`. If
  // the rest contains a variable in braces, there is no prefix, because its value isn't known
  // here.
  const start = String(recordOf(server).url ?? '').replace(/^(?:\w+:)?\/\/[^/]*/, '')
  router.prefix = start.includes('{') ? '' : start.replace(/\/+$/, '')
  const parts = recordOf(document.components)
  const schemes = recordOf(parts.securitySchemes)
  const { components } = schemasOf(tracer)
  // A schema that is there already under the same name stays; the description only fills the gaps.
  for (const [name, schema] of Object.entries(recordOf(parts.schemas)))
    if (!components.has(name)) components.set(name, recordOf(schema))
  for (const [path, item] of Object.entries(recordOf(document.paths))) {
    const whole = recordOf(follow(item, document))
    for (const [method, operation] of listOperations(whole)) {
      const file = said([operation, whole], namesFile)
      // Without any name for the function, the method itself serves: `get` looks for an export
      // called `get`.
      const name = said([operation], namesFunction) ?? operation.operationId ?? method
      const home = file === undefined ? undefined : answering(tracer, module, folders, file)
      const handler = home?.find(String(name))
      // The default applies only if the operation says nothing. An empty list is an answer too: it
      // lifts the document's requirement for this operation.
      const { security = document.security, ...promised } = operation
      const asking = listOf(security).map(recordOf)
      const about = {
        ...promised,
        parameters: [...listOf(whole.parameters), ...listOf(operation.parameters)].map((one) =>
          follow(one, document),
        ),
        requestBody: follow(operation.requestBody, document),
        responses: recordOf(dereference(operation.responses, document)),
      }
      const note = (reading: Reading) => {
        // The last argument is false only if the description defines schemes and this operation
        // asks for none. Without any schemes, the silence about sign-in proves nothing.
        notePromised(reading, about, asking.length > 0 || Object.keys(schemes).length === 0)
        // An empty requirement among the others lets requests through without a sign-in. The
        // schemes are then not noted as required, and the question stays open for the handler's
        // code.
        const isOptional = asking.some((one) => Object.keys(one).length === 0)
        if (isOptional) reading.contract.gaps.add('auth-unknown')
        else
          for (const one of asking.flatMap((one) => Object.keys(one)))
            reading.contract.signedInBy({ name: one, scheme: recordOf(schemes[one]) })
        keepPromises(reading.contract, () => read(reading))
      }
      // Braces become the colon form of the routers: `/users/{id}` is added as `/users/:id`.
      router.add({
        is: 'route',
        route: {
          method: method.toUpperCase(),
          path: path.replace(/\{([^}]*)\}/g, ':$1'),
          module: home?.module ?? module,
          line: handler?.is === 'function' ? handler.code.line : line,
          handlers: handler ? [handler] : [],
          read: note,
        },
      })
    }
  }
  return router
}

/** Packages that put a program together so. */
export function describedControllers(
  style: PathStyle,
  read: (reading: Reading) => void,
): Record<string, Native> {
  return {
    // `initializeMiddleware(document, (middleware) => app.use(middleware.swaggerRouter({ controllers })))`
    'swagger-tools.initializeMiddleware': ({ tracer, args, module }) => {
      // The document travels as data of the middleware object given to the callback. swaggerRouter
      // takes it from there and puts it before its own arguments, so documentIn meets it first.
      const [document = unknown, fill] = args
      return fill && tracer.call(fill, [outside('swagger-tools.Middleware', { data: document })], module)
    },
    'swagger-tools.Middleware.swaggerRouter': (call) => {
      const self = oneOf(call.self)
      const document = self.is === 'outside' ? [self.data as Value] : []
      return routerValue('express.Router', routerFor(call, [...document, ...call.args], style, read))
    },
    // The description says which routes require a sign-in.
    ...each(
      ['Metadata', 'Security', 'Validator', 'Ui']
        .map((name) => `swagger-tools.Middleware.swagger${name}`)
        .join(' '),
      (() => outside('swagger-tools.described', { data: true })) as Native,
    ),
    // It answers by itself only where it is told who does: `{ apiSpec, operationHandlers: './api' }`.
    'express-openapi-validator.middleware': (call) => {
      const answers = membersOf(call.args[0]).has('operationHandlers')
      return answers
        ? routerValue('express.Router', routerFor(call, call.args, style, read))
        : outside('express-openapi-validator.middleware()', { args: call.args })
    },
    // `create({ appRoot }, (error, made) => made.register(app))`
    ...each('swagger-express-mw.create swagger-node-runner.create', (({ tracer, args, module }) => {
      // The callback expects an error first; `null` sends it down the way of success, where
      // `register` is called.
      const [settings = unknown, fill] = args
      return (
        fill && tracer.call(fill, [constant(null), outside('swagger.Runner', { data: settings })], module)
      )
    }) as Native),
    'swagger.Runner.expressMiddleware': ({ self }) => self,
    'swagger.Runner.register': (call) => {
      // No values are handed over, so the description comes from a file name in the calling module
      // or from the usual places. The router then goes behind the app given to `register`.
      const router = routerFor(call, [], style, read)
      Routers.of(call.tracer).behind(call.args[0], style).add({ is: 'router', path: '', router })
      return unknown
    },
  }
}
