import { folderOf, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { moduleAround } from './modules'
import { settingNamed } from './settings'

// Callers reach most programs of a system through its gateway: what that asks for holds for all of them.

const isGateway = /(?<!<dependencyManagement>[\s\S]*)(?:starter-gateway|gateway-server|netflix-zuul)/

/** The folders of gateways, as their builds tell them. */
const gatewaysIn = once(({ program }: Tracing): readonly string[] =>
  [...program.settings].flatMap(([path, text]) =>
    /(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/.test(path) && isGateway.test(text)
      ? [folderOf(path)]
      : [],
  ),
)

/** The folder of the gateway that stands before the program of a file. */
export const gatewayBefore = (tracer: Tracing, file: string): string | undefined => {
  const module = moduleAround(tracer.program, file)
  return gatewaysIn(tracer).find((one) => one !== module && file.startsWith(within(folderOf(one), '')))
}

/** Whether a file belongs to the gateway before the program of another one. */
export const standsBefore = (tracer: Tracing, file: string, other: string): boolean => {
  const gateway = gatewayBefore(tracer, other)
  return gateway !== undefined && file.startsWith(within(gateway, ''))
}

/**
 * What callers write before the addresses of a program: `- Path=/shop/**` with `- StripPrefix=1` where the gateway's
 * settings say so, else the name of the program.
 */
export function placeBehind(tracer: Tracing, file: string): string {
  const gateway = gatewayBefore(tracer, file)
  if (gateway === undefined) return ''
  const { program } = tracer
  const folder = moduleAround(program, file)
  const name =
    settingNamed(program, 'spring.application.name', file) ?? folder.slice(folder.lastIndexOf('/') + 1)
  for (const [path, text] of program.settings) {
    if (!path.startsWith(within(gateway, '')) || !/\.ya?ml$/.test(path)) continue
    const route = text
      .split(/^[ \t]*-\s+id:/m)
      .find((one) => new RegExp(`\\buri:\\s*['"]?lb://${name}\\b(?!-)`, 'i').test(one))
    const place = /\bPath=(\/[^\s,'"]*)/.exec(route ?? '')?.[1]
    if (!route || !place) continue
    const isRewritten = /\bRewritePath=/.test(route)
    const stripped = Number(/\bStripPrefix=(\d)/.exec(route)?.[1] ?? (isRewritten ? 1 : 0))
    return place
      .split('/')
      .slice(0, stripped + 1)
      .join('/')
  }
  return `/${name.toLowerCase()}`
}
