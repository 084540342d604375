import { groupBy } from '../../../openapi/import/group-by'
import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import type { Module } from '../../program/values'
import { Marks } from '../marks'

// CXF is told in files beside the code which beans answer, and below which address.

const servers = /<(?:jaxrs:)?server\b([^>]*)>([\s\S]*?)<\/(?:jaxrs:)?server>/g
const beans = /<bean\b([^>]*)>/g

const attribute = (text: string, name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(text)?.[1]

const known = new WeakMap<Program, ReadonlyMap<string, string>>()

/**
 * `<jaxrs:server address="/data"><jaxrs:serviceBeans><ref bean="cars"/></jaxrs:serviceBeans>`: where beans answer, by
 * their classes, and by their names where only the code says which class that is.
 */
function beanPlaces(program: Program): ReadonlyMap<string, string> {
  const before = known.get(program)
  if (before) return before
  const files = [...program.settings].flatMap(([path, text]) =>
    text.includes('jaxrs:') && !path.includes('src/test/') ? text : [],
  )
  const all = files.flatMap((text) => [...text.matchAll(beans)].map(([, said]) => said!))
  const named = groupBy(all, (said) => attribute(said, 'id') ?? attribute(said, 'name') ?? '')
  const places = new Map<string, string>()
  for (const [, said, inner] of files.flatMap((text) => [...text.matchAll(servers)])) {
    const listed = /<jaxrs:serviceBeans>([\s\S]*?)<\/jaxrs:serviceBeans>/.exec(inner!)?.[1] ?? ''
    const classes = [...listed.matchAll(beans)].flatMap(([, bean]) => attribute(bean!, 'class') ?? [])
    const address = attribute(said!, 'address') ?? ''
    for (const [, name] of listed.matchAll(/<ref\s+(?:bean|local)="([^"]+)"/g)) {
      const type = attribute(named.get(name!)?.[0] ?? '', 'class')
      if (type) classes.push(type)
      else places.set(name!, address)
    }
    for (const one of classes) places.set(one.replace(/^.*\./, ''), address)
  }
  known.set(program, places)
  return places
}

/** Where the beans of a class stand, or those that do what an interface says. */
export function beanPlace(tracer: Tracing, code: TypeCode, module: Module): string | undefined {
  const { program } = tracer
  const places = beanPlaces(program)
  if (places.size === 0) return undefined
  const others = code.sort === 'interface' ? program.building('java', code.name) : []
  // Another interface may have the same name elsewhere.
  const all = others.flatMap((other) =>
    [...other.types.values()].filter((one) =>
      one.code.bases.some((type) => {
        const base = tracer.meanings.of({ type, module: one.module })
        return base.is === 'defined' && base.code === code
      }),
    ),
  )
  for (const one of all.length > 0 ? all : [{ code, module }]) {
    const marks = new Marks(tracer, one.module)
    const name = marks.text(marks.find(one.code, 'Service', 'Component', 'Named'), 'value')
    // One without a name is called like its class.
    const usual = one.code.name.replace(/^./, (first) => first.toLowerCase())
    const place = places.get(one.code.name) ?? places.get(name ?? usual)
    if (place !== undefined) return place
  }
  return undefined
}
