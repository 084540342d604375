/*
 * Turns the marks above methods into routes, for modules that import something from the package.
 * Each concrete class is read with marks of its own, and its prefix, its guards and those of the
 * method are joined with what the single mark says. All of it goes to one router, made for the
 * path style that is handed in.
 */
import type { Mark, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Module } from '../../program/values'
import { type Marked, Marks, methodOf } from '../marks'
import type { PathStyle } from '../path-styles'
import { joinPaths, type Router, Routers } from '../routes'
import { read } from './laravel-handlers'
import { middlewareIn } from './laravel-middleware'
import { listOfTexts } from './laravel-rules'

// A package reads routes from above methods: `#[Get('posts/{post}')]`, below the `#[Prefix('blog')]` of their class.

const verbs = ['Get', 'Post', 'Put', 'Patch', 'Delete', 'Options', 'Any']

export function readAttributes(tracer: Tracing, module: Module, style: PathStyle): void {
  if (!module.code.imports.some(({ from }) => from.startsWith('Spatie\\RouteAttributes'))) return
  const router = Routers.of(tracer).make(style, true)
  for (const { code } of module.types.values())
    if (!code.abstract) addMarked(router, new Marks(tracer, module, code), code, module)
}

function addMarked(router: Router, marks: Marks, type: TypeCode, module: Module): void {
  const prefix = marks.text(marks.find(type, 'Prefix'), 'prefix') ?? ''
  const guardsOf = (of: Marked) =>
    marks
      .all(of, 'Middleware')
      .flatMap((one) => middlewareIn([marks.value(one, 'middleware')].flatMap(known)))
  for (const method of type.methods) {
    for (const mark of marks.all(method, ...verbs, 'Route')) {
      const own = middlewareIn([marks.named(mark, 'middleware')].flatMap(known))
      // From the widest to the narrowest: the class, the method, then what the mark itself names.
      const guards = [...guardsOf(type), ...guardsOf(method), ...own]
      // `#[Route(['put', 'patch'], 'posts/{post}')]`
      const isOpen = mark.name === 'Route'
      // One mark may give several routes: two methods and one path make two.
      const methods = isOpen ? listOfTexts(marks.value(mark, 'methods')) : [mark.name]
      for (const path of marks.paths(isOpen ? withoutMethods(mark) : mark, 'uri')) {
        for (const one of methods) {
          router.add({
            is: 'route',
            route: {
              method: one === 'Any' ? '*' : one.toUpperCase(),
              path: joinPaths(prefix, path),
              module,
              line: method.line,
              handlers: [methodOf(method, type, module)],
              // The guards are fixed here, but handlers are read only when the route is.
              read: (reading) => read(reading, guards),
            },
          })
        }
      }
    }
  }
}

const known = <Some>(one: Some | undefined): Some[] => (one === undefined ? [] : [one])

/**
 * The path is looked for as the first argument, so the methods before it have to go: `(['put',
 * 'patch'], 'posts/{post}')` leaves `'posts/{post}'`. Named arguments stay wherever they stand,
 * but for `methods`.
 */
const withoutMethods = (mark: Mark): Mark => ({
  ...mark,
  args: mark.args.filter(({ name }, at) => (name ? name !== 'methods' : at > 0)),
})
