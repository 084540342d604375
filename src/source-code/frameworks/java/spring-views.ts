/*
 * Turns the pages that Java configuration classes register on a `ViewControllerRegistry` into GET
 * routes without a handler. `serveViews` runs the methods that take the registry, handing them a
 * value tied to a fresh router. The natives in `springViews` then reach that router through `self`
 * and add a route, whose `read` fills the contract when the route is read. `isShownAsJson` stands
 * apart and answers whether answers without a page are shown as JSON.
 */
import type { TypeCode } from '../../code'
import { type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Module, pathIn } from '../../program/values'
import { isTestFile } from '../../test-files'
import { methodOf } from '../marks'
import { type Reading, Routers, routerValue } from '../routes'
import { statusOf } from '../status'
import { annotated } from './filter-outcomes'
import { goTogether, onceAround } from './modules'
import { style } from './spring-routes'
import { noteSecurity } from './who-may-call'

// Pages without a controller: `registry.addViewController("/about").setViewName("about")`.

const registry = 'ViewControllerRegistry'

/** Configuration classes add them in a method that takes the registry. */
export function serveViews(
  tracer: Tracing,
  type: TypeCode,
  module: Module,
  start: (module: Module) => string,
): void {
  for (const code of type.methods) {
    const takesIt = code.parameters.some((one) => one.type?.is === 'named' && one.type.name === registry)
    if (!takesIt || code.body.length === 0) continue
    // The prefix is set before the body runs, since running it is what adds the routes.
    const router = Routers.of(tracer).make(style, true)
    router.prefix = start(module)
    tracer.call(methodOf(code, type, module), [routerValue(registry, router)], module)
  }
}

/** `registry.addViewController("/").setViewName("redirect:/cars")` */
const leadsOn = /^[^;]*\.setViewName\(\s*"redirect:/

const add =
  (said: string): Native =>
  ({ tracer, self, args, module, line }) => {
    // Looks at the source from the line of the call to three lines on. `[^;]*` stops at the end of
    // the statement, so a redirect in the next one doesn't turn this '200' into '302'.
    const status = leadsOn.test(tracer.program.excerpt(module.path, line, line + 3)) ? '302' : said
    const read = (reading: Reading) => {
      const { contract } = reading
      annotated.set(tracer, { method: [], type: [] })
      contract.isFollowed = true
      // A status in the second argument wins over the one preset by `add`.
      contract.reply({
        status: statusOf(args[1]) ?? status,
        ...(status === '200' && { mediaType: 'text/html' }),
      })
      noteSecurity(reading)
    }
    // `/news**` is that page, whatever else its name may end with.
    const path = pathIn(args[0]).replace(/(?<=[^/*])\*+$/, '')
    Routers.of(tracer)
      .behind(self, style)
      .add({ is: 'route', route: { method: 'GET', path, module, line, handlers: [], read } })
    return undefined
  }

export const springViews: Knowledge['calls'] = methodsOf([registry], {
  addViewController: add('200'),
  addRedirectViewController: add('302'),
  addStatusController: add('204'),
})

/** `resolver.setDefaultViews(List.of(new MappingJackson2JsonView()))`: what has no page is shown as JSON. */
export const isShownAsJson = onceAround(({ program }, file): boolean =>
  program.paths.some(
    (path) =>
      /(?:Config\w*|Mvc|Web|View\w*|Thymeleaf\w*|Application)\.java$/.test(path) &&
      !isTestFile(path) &&
      goTogether(program, path, file) &&
      /\bsetDefaultViews\([\s\S]*\bMappingJackson(?:2)?JsonView\b|\bMappingJackson(?:2)?JsonView\b[\s\S]*\bsetDefaultViews\(/.test(
        program.excerpt(path, 1, Number.POSITIVE_INFINITY),
      ),
  ),
)
