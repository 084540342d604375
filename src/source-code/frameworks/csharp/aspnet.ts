/*
 * Puts the tables of the neighbouring modules together into one `Framework` for ASP.NET, and adds
 * the few entries that belong to none of them. `read` goes through one module after its routes:
 * Carter modules first, then the page, then controllers. `calls` and `members` are looked up by
 * the name that the traced program uses, and most of their entries come from spreads. The state
 * lies outside the object, in stores keyed by the tracer such as `Routers` and `answersErrors`, so
 * what one traced call notes there can be asked for by another reader.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Module, oneOf, outside, pathIn, text, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { Routers, routerValue } from '../routes'
import { answersErrors } from './aspnet-answers'
import { antiforgery } from './aspnet-antiforgery'
import { appModules } from './aspnet-app-modules'
import { appTypes } from './aspnet-app-types'
import { askedVersions } from './aspnet-asked-versions'
import { branches, routerFor, style } from './aspnet-branches'
import { configured } from './aspnet-configured'
import { readControllers } from './aspnet-controllers'
import { conventions } from './aspnet-conventions'
import { describedHeaders } from './aspnet-described-headers'
import { closeAll, endpoints } from './aspnet-endpoints'
import { noteTeller } from './aspnet-error-answers'
import { json } from './aspnet-json'
import { routeAttributes } from './aspnet-marks'
import { middlewareMembers } from './aspnet-middleware'
import { odata } from './aspnet-odata'
import { pages } from './aspnet-pages'
import { pathBase, usePathBase } from './aspnet-path-base'
import { noteStarted } from './aspnet-programs'
import { besidePage, readLonePages, readPage } from './aspnet-razor'
import { wholeRequests } from './aspnet-requests'
import { responses } from './aspnet-responses'
import { emptyResults, madeResults, results, typedResults } from './aspnet-results'
import { schemes } from './aspnet-schemes'
import { serviceBases, serviceMembers } from './aspnet-service-bases'
import { settings } from './aspnet-settings'
import { lookAtMiddleware, signingIn, userMembers } from './aspnet-sign-in'
import { versions } from './aspnet-versions'
import { wrappers } from './aspnet-wrappers'

/** `class Dogs : ICarterModule` adds its routes, and a `CarterModule` below what it hands to that. */
function readModules(tracer: Tracing, module: Module): void {
  for (const type of module.types.values()) {
    const { code } = type
    const add = code.methods.find((one) => one.name === 'AddRoutes')
    // Both have to hold: a class with `AddRoutes` that builds on something else is left alone, and
    // so is a Carter module without that method.
    if (!add || !code.bases.some((base) => base.is === 'named' && /^I?CarterModule$/.test(base.name)))
      continue
    // Making the module runs its constructor, so fields that `AddRoutes` uses are filled before it
    // is traced below.
    const self = tracer.call(type, [], module)
    const above = self.is === 'object' ? oneOf(self.members.get('super')) : undefined
    const router = routerFor('modules', { tracer })
    // The arguments that the constructor hands to its base are kept by the `CarterModule` entry in
    // `calls`. With `base("/dogs")` the first of them is the text `/dogs`, and it becomes the
    // prefix of the routes added here.
    if (above?.is === 'outside') router.prefix = pathIn(above.args?.[0])
    const made = code.methods.find(({ name }) => name === 'constructor')
    // The constructor's body is searched as JSON text, so the name is found at any depth, within a
    // condition too, without following which branch runs.
    if (made && /"name":"RequireAuthorization"/.test(JSON.stringify(made.body))) closeAll(router)
    // `self` ties the method to the instance made above. Without it, `AddRoutes` would not see
    // what the constructor has set.
    const method: Value = { is: 'function', code: add, scope: module.scope, self }
    tracer.call(method, [routerValue('IEndpointRouteBuilder', router)], module)
  }
}

/** `UseStartup(_ => new Startup(settings))`: one that needs something is made by the program itself. */
const startWith: Native = ({ tracer, args: [make], module, self }) => {
  const made = make && tracer.call(make, [], module)
  // Without an argument the list is empty and only `self` goes back. Services come before
  // `Configure`, in the order in which ASP.NET itself runs the two, and one that the class lacks
  // is passed over.
  for (const name of made ? ['ConfigureServices', 'Configure'] : []) {
    const method = tracer.member(made!, name, module)
    if (method.is === 'function') tracer.call(method, [], module)
  }
  return self
}

/**
 * Where two spreads share a key the later one wins, so the order within `calls` and `members`
 * matters. Entries written out after the spreads, such as `any.UseMiddleware`, replace one of the
 * same name from above.
 */
export const aspnet: Framework = {
  style,
  uses: /\bclass\s+\w+[^{;]{0,300}:\s*\w*Service(?:Base)?\b|\bIDynamic(?:Web)?Api(?:Controller)?\b|\bclass\s+\w+(?:Controller|App(?:lication)?Service)\b|\bMvcOptions\b|\bWebApplication\b|\bIApplicationBuilder\b|\bIEndpointRouteBuilder\b|\bRouteGroupBuilder\b|\[ApiController\]|:\s*Controller(?:Base)?\b|\[Http(?:Get|Post|Put|Patch|Delete)\b|\.Map(?:Get|Post|Put|Patch|Delete|Group)\(|\.Add(?:Controllers\w*|Mvc\w*|Routing|Authentication|JwtBearer|Authorization\w*)\(|\bConfigure<\w*(?:Json|Mvc)Options>/,
  places: besidePage,
  read: (tracer, module) => {
    readModules(tracer, module)
    readPage(tracer, module)
    readControllers(tracer, module)
  },
  readAll: (tracer) => {
    readLonePages(tracer)
  },
  standsAt: pathBase,
  types: appTypes,
  calls: {
    'any.UsePathBase': usePathBase,
    // Keeps the arguments on the value, as `readModules` takes the prefix from the first of them.
    CarterModule: ({ args }) => outside('CarterModule', { args }),
    ...each(
      'WebApplication.CreateBuilder WebApplication.CreateSlimBuilder WebApplication.CreateEmptyBuilder',
      ({ tracer }: Call) => {
        noteStarted(tracer)
        // The builder is only a marker with no routes. A router is made when `Build` or
        // `WebApplication.Create` is reached, a new one for each such call.
        return outside('WebApplicationBuilder')
      },
    ),
    ...each('WebApplicationBuilder.Build WebApplication.Create', ({ tracer }: Call) =>
      routerValue('WebApplication', Routers.of(tracer).make(style, true)),
    ),
    ...appModules,
    ...endpoints,
    ...serviceBases,
    ...branches,
    ...versions,
    ...askedVersions,
    ...odata,
    ...pages,
    ...settings.calls,
    ...wholeRequests.calls,
    ...responses,
    ...signingIn,
    ...antiforgery,
    ...describedHeaders,
    ...configured,
    ...conventions,
    ...json,
    ...routeAttributes,
    ...results,
    ...madeResults,
    ...wrappers.calls,
    ...methodsOf(['Results', 'ControllerBase', 'Controller'], results),
    ...methodsOf(['TypedResults'], typedResults),
    'any.UseStartup': startWith,
    'any.UseMiddleware': (call) => {
      // Middleware may answer errors just as an exception handler does, so both set this mark.
      // Only middleware is looked at for signing in as well.
      answersErrors.set(call.tracer, true)
      lookAtMiddleware(call)
      noteTeller(call)
      return call.self
    },
    // These only see what has failed, and keep nobody out.
    ...each('any.UseExceptionHandler any.AddExceptionHandler', ((call) => {
      answersErrors.set(call.tracer, true)
      noteTeller(call)
      return call.self
    }) as Native),
  },
  members: {
    ...settings.members,
    ...wholeRequests.members,
    ...middlewareMembers,
    ...userMembers,
    ...schemes.members,
    ...emptyResults,
    ...wrappers.members,
    ...serviceMembers,
    ...Object.fromEntries(
      'Get Post Put Patch Delete Head Options'
        .split(' ')
        .map((name) => [`HttpMethods.${name}`, () => text(name.toUpperCase())]),
    ),
  },
}
