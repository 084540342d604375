import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isKnown, type Module, type Value } from '../../program/values'

/** The files that hold settings: first the one that the program says it starts with. */
const settingsFiles = once(({ program }: Tracing): readonly Module[] => {
  const starts = program.paths.filter((path) => /(?:^|\/)(?:manage|wsgi|asgi)\.py$/.test(path))
  const said = starts.flatMap((path) => {
    const name = /DJANGO_SETTINGS_MODULE['"]\s*,\s*['"]([\w.]+)['"]/.exec(program.excerpt(path, 1, 200))?.[1]
    return name ? [`${name.replaceAll('.', '/')}.py`, `${name.replaceAll('.', '/')}/__init__.py`] : []
  })
  const isSaid = (path: string) => said.some((one) => path === one || path.endsWith(`/${one}`))
  const files = program.paths
    .filter((path) => isSaid(path) || /(?:^|\/)settings(?:\/[\w/.]+)?\.py$/.test(path))
    .sort((one, other) => Number(isSaid(other)) - Number(isSaid(one)))
    .flatMap((path) => program.module(path) ?? [])
  return files
})

/** `settings.API_PREFIX`, as the program says it. */
export function settingNamed(tracer: Tracing, name: string): Value | undefined {
  const files = settingsFiles(tracer)
  for (const module of files) {
    const value = tracer.names.exported(module, name, 'value')
    if (value) return value
  }
  return files.map((module) => inClasses(tracer, module, name)).find(Boolean)
}

/** `class Base(Configuration): API_PREFIX = 'api'`: the first class is the one that all others begin with. */
function inClasses(tracer: Tracing, module: Module, name: string): Value | undefined {
  for (const type of module.types.values()) {
    const value = tracer.member(type, name, module)
    // What the class of a package has can't be told.
    if (isKnown(value) && value.is !== 'outside') return value
  }
  return undefined
}

/** What it says of the REST framework. */
export const settingsOf = (tracer: Tracing): Value | undefined => settingNamed(tracer, 'REST_FRAMEWORK')
