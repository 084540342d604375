/*
 * Turns the filter declarations of `web.xml` settings outside tests into Java types with their
 * address patterns and parameters. Comments are cut out first, then each filter is joined to its
 * mappings by name.
 */
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import { isTestFile } from '../../test-files'
import { patternOf } from './path-patterns'

// Filters that a `web.xml` puts before addresses.

const tagged = (text: string, name: string): string[] =>
  [...text.matchAll(new RegExp(`<${name}>\\s*([^<]*?)\\s*</${name}>`, 'g'))].map(([, value]) => value!)

interface NamedFilter {
  type: Located<'type'>
  paths: readonly string[]
  settings: ReadonlyMap<string, string>
}

/** `<filter>` and `<filter-mapping>` of a `web.xml`, in the order in which requests meet them */
export const filtersNamed = once((tracer: Tracing): readonly NamedFilter[] => {
  const all = [...tracer.program.settings].filter(
    ([path]) => /(?:^|\/)web\.xml$/.test(path) && !isTestFile(path),
  )
  return all.flatMap(([, text]) => {
    const said = text.replace(/<!--[\s\S]*?-->/g, '')
    // The closing `>` in the pattern keeps `filter` from matching `filter-mapping`.
    const parts = (name: string) => said.match(new RegExp(`<${name}>[\\s\\S]*?</${name}>`, 'g')) ?? []
    const mappings = parts('filter-mapping')
    return parts('filter').flatMap((filter): NamedFilter[] => {
      const [name] = tagged(filter, 'filter-name')
      const [path = ''] = tagged(filter, 'filter-class')
      // `com.cars.LoginFilter` gives `LoginFilter`; without a dot, lastIndexOf gives -1 and the
      // whole text stays.
      const own = path.slice(path.lastIndexOf('.') + 1)
      const [type] = tracer.program.defining('java', own).flatMap(({ types }) => types.get(own) ?? [])
      const values = tagged(filter, 'param-value')
      // Names and values pair up by position, and a name without a value gets an empty string.
      const settings = new Map(tagged(filter, 'param-name').map((one, index) => [one, values[index] ?? '']))
      const paths = mappings.flatMap((one) =>
        tagged(one, 'filter-name')[0] === name ? tagged(one, 'url-pattern').map(patternOf) : [],
      )
      // A filter whose type isn't found, or that no mapping gives a pattern, is dropped.
      return type && paths.length > 0 ? [{ type, paths, settings }] : []
    })
  })
})
