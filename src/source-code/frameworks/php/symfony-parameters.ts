import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { hole } from '../../program/values'
import { taggedYaml } from '../../tagged-yaml'

// `%admin_route%` in a path is a parameter of the settings, which may come from the environment.

const isConfig = /(?:^|\/)config\/.*\.ya?ml$/

/** Line by line: Symfony reads files that are no proper YAML, too. */
const simple = /^[ \t]+([\w.()-]+):[ \t]*(['"]?)([^\n'"#]*)\2[ \t]*(?:#.*)?$/gm

type Parameters = ReadonlyMap<string, string>

/** `{ slug: -, page: 1 }` is no proper YAML, but Symfony reads it. */
const withDashes = (text: string) => text.replace(/([:,[{][ \t]+)-(?=[ \t]*[,}\]])/g, "$1'-'")

/** What a file of settings says. What can't be parsed, mostly while it is being edited, costs the entry that it stands in. */
export const settingsIn = (text: string): Record<string, unknown> =>
  taggedYaml(text) ??
  Object.fromEntries(
    withDashes(text)
      .split(/^(?=[^\s#])/m)
      .flatMap((one) => Object.entries(taggedYaml(one) ?? {})),
  )

const parametersOf = once(({ program }: Tracing): Parameters => {
  const all = [...program.settings].flatMap(([path, text]) =>
    isConfig.test(path) ? [...text.slice(text.search(/^parameters:/m)).matchAll(simple)] : [],
  )
  const parameters = new Map(all.map(([, name, , value]) => [name!, value!]))
  return parameters
})

/** A path with what its parameters stand for; one that only the running program knows is left open. */
export function withParameters(tracing: Tracing, path: string, depth = 0): string {
  if (!path.includes('%') || depth > 5) return path
  const parameters = parametersOf(tracing)
  return path.replace(/%([\w.()-]+(?::[\w.()-]+)*)%/g, (_, name: string) => {
    // `%env(string:ADMIN_ROUTE)%` is what the parameter `env(ADMIN_ROUTE)` says, unless the environment sets it.
    const usual = /^env\((?:\w+:)*default:([\w.]+):/.exec(name)?.[1]
    const said = parameters.get(name.replace(/^env\((?:[\w.]+:)*/, 'env(')) ?? parameters.get(usual ?? '')
    return said === undefined
      ? hole(name.replace(/^env\((?:\w+:)*|\)$/g, ''))
      : withParameters(tracing, said, depth + 1)
  })
}
