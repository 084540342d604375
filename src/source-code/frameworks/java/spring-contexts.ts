import type { Program } from '../../program/program'
import type { Servlet } from './servlets'

// Each servlet of a `web.xml` may have a context of its own, which says in what packages its controllers are.

const basename = (path: string) => path.slice(path.lastIndexOf('/') + 1)

/** The packages that a context and what it imports look through. */
function scannedBy(settings: Program['settings'], name: string, known = new Set<string>()): string[] {
  if (known.has(name)) return []
  known.add(name)
  const [, text = ''] = [...settings].find(([path]) => basename(path) === name) ?? []
  const said = text.replace(/<!--[\s\S]*?-->/g, '')
  const own = [...said.matchAll(/<context:component-scan\b[^>]*\bbase-package="([^"]+)"/g)]
  const imported = [...said.matchAll(/<import\s+resource="([^"]+)"/g)]
  return [
    ...own.flatMap(([, spaces]) => spaces!.split(/[\s,;]+/).filter(Boolean)),
    ...imported.flatMap(([, path]) => scannedBy(settings, basename(path!), known)),
  ]
}

/** Where there are several, each has the controllers that its context finds. */
export function withContexts({ settings }: Program, servlets: readonly Servlet[]): readonly Servlet[] {
  if (new Set(servlets.map(({ start }) => start)).size < 2) return servlets
  const all = servlets.map((one): Servlet => {
    if (one.spaces || !one.file.endsWith('web.xml')) return one
    const [, said] = /contextConfigLocation\s*<\/param-name>\s*<param-value>([^<]*)/.exec(one.about) ?? []
    const [name] = one.about.split(' ')
    const contexts = said?.split(/[\s,;]+/).filter(Boolean) ?? [`${name}-servlet.xml`]
    return { ...one, spaces: contexts.flatMap((path) => scannedBy(settings, basename(path))) }
  })
  // Others may name each controller, or leave that to what they share.
  return all.some(({ spaces }) => spaces?.length) ? all : servlets
}
