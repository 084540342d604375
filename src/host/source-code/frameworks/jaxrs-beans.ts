/*
 * Turns the CXF server declarations in a program's settings into a map from simple class names to
 * the addresses they answer below. The bean definitions of all files are gathered first, so a
 * `ref` in one file can be resolved by a bean in another. The result is remembered per program
 * object, so later changes to its settings are not seen.
 */
import { groupBy } from '../../../openapi/import/group-by'
import type { Program } from '../program/program'

// CXF is told in files beside the code which beans answer, and below which address.

const servers = /<(?:jaxrs:)?server\b([^>]*)>([\s\S]*?)<\/(?:jaxrs:)?server>/g
const beans = /<bean\b([^>]*)>/g

const attribute = (text: string, name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(text)?.[1]

const known = new WeakMap<Program, ReadonlyMap<string, string>>()

/**
 * Where each class answers: `<jaxrs:server address="/data"><jaxrs:serviceBeans><ref bean="cars"/></jaxrs:serviceBeans>`.
 * A bean that no file names is called like its class.
 */
export function beanPlaces(program: Program): ReadonlyMap<string, string> {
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
    const classes = [
      ...[...listed.matchAll(/<ref\s+(?:bean|local)="([^"]+)"/g)].map(([, name]) => {
        const type = attribute(named.get(name!)?.[0] ?? '', 'class')
        return type ?? name!.replace(/^./, (first) => first.toUpperCase())
      }),
      ...[...listed.matchAll(beans)].flatMap(([, bean]) => attribute(bean!, 'class') ?? []),
    ]
    // The package is cut off: `com.shop.Cars` is kept under `Cars`. Where two servers list the
    // same simple name, the one read last wins.
    for (const one of classes) places.set(one.replace(/^.*\./, ''), attribute(said!, 'address') ?? '')
  }
  known.set(program, places)
  return places
}
