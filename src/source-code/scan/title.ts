import { basename } from 'node:path'
import { recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { Program } from '../program/program'

/** The version that the project's own package has; a template's placeholder is none. */
export function versionOf({ settings }: Program): string | undefined {
  const json = (name: string) => recordOf(tryJson(settings.get(name) ?? '')).version
  const toml = settings.get('pyproject.toml') ?? settings.get('Cargo.toml')
  const maven = ownPart(settings.get('pom.xml'))
  const version =
    json('package.json') ??
    json('composer.json') ??
    /^version\s*=\s*"([^"]+)"/m.exec(toml ?? '')?.[1] ??
    /<version>\s*([^<\s]+)/.exec(maven)?.[1]
  return typeof version === 'string' && /^v?\d/.test(version) ? version : undefined
}

/** What a `pom.xml` says of the project itself, and not of its parent, its dependencies or its build. */
const ownPart = (pom = ''): string => pom.replace(/<(parent|dependencies|build)>[\s\S]*?<\/\1>/g, '')

/** The project's own name. */
export function titleOf({ settings }: Program, root: string): string | undefined {
  const json = (name: string) => recordOf(tryJson(settings.get(name) ?? '')).name
  const named = json('package.json') ?? json('composer.json')
  if (typeof named === 'string' && named) return named
  const toml = settings.get('pyproject.toml') ?? settings.get('Cargo.toml')
  const [, name] = /^name\s*=\s*"([^"]+)"/m.exec(toml ?? '') ?? []
  if (name) return name
  const maven = ownPart(settings.get('pom.xml'))
  const gradle = settings.get('settings.gradle') ?? settings.get('settings.gradle.kts') ?? ''
  const java =
    /<artifactId>\s*([^<\s]+)/.exec(maven)?.[1] ?? /rootProject\.name\s*=\s*['"]([^'"]+)/.exec(gradle)?.[1]
  if (java) return java
  const go = /^module\s+"?([^\s"]+)/m.exec(settings.get('go.mod') ?? '')?.[1]
  return go?.split('/').at(-1) ?? (basename(root) || undefined)
}
