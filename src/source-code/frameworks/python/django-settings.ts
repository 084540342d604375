import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isKnown, type Module, plainTextOf, type Value } from '../../program/values'
import { signInWithCookie } from '../../sign-in/sign-ins'

const listsApps = (text: string): boolean => /^INSTALLED_APPS\b/m.test(text)
/** No program runs without it; what lacks it only adds to another file: `MIDDLEWARE = ['toolbar.Before']`. */
const isWhole = (text: string): boolean => /^ROOT_URLCONF\b/m.test(text)

/** The files that hold settings: first the one that the program says it starts with. */
const settingsFiles = once(({ program }: Tracing): readonly Module[] => {
  const starts = program.paths.filter((path) => /(?:^|\/)(?:manage|wsgi|asgi)\.py$/.test(path))
  const said = starts.flatMap((path) => {
    const name = /DJANGO_SETTINGS_MODULE['"]\s*,\s*['"]([\w.]+)['"]/.exec(program.excerpt(path, 1, 200))?.[1]
    return name ? [`${name.replaceAll('.', '/')}.py`, `${name.replaceAll('.', '/')}/__init__.py`] : []
  })
  const isSaid = (path: string) => said.some((one) => path === one || path.endsWith(`/${one}`))
  const named = program.paths.filter(
    (path) => isSaid(path) || /(?:^|\/)settings(?:\/[\w/.]+)?\.py$/.test(path),
  )
  const isFound = named.some((path) => listsApps(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))
  // `conf/base.py`, where the file that takes it in is written where the program runs
  const others = isFound
    ? []
    : program.paths.flatMap((path) => {
        if (!path.endsWith('.py') || named.includes(path)) return []
        const text = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
        return listsApps(text) ? [{ path, isWhole: isWhole(text) }] : []
      })
  const files = [
    ...named,
    ...others.sort((one, other) => Number(other.isWhole) - Number(one.isWhole)).map(({ path }) => path),
  ]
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

/** Whether some settings name a file: `ROOT_URLCONF = 'shop.urls'` */
export function isInSettings(tracer: Tracing, { path }: Module): boolean {
  const names = path.replace(/(?:\/__init__)?\.py$/, '').split('/')
  const text = settingsFiles(tracer).map((one) =>
    tracer.program.excerpt(one.path, 1, Number.POSITIVE_INFINITY),
  )
  return names.some((_, at) => {
    const name = names.slice(at).join('.')
    return name.includes('.') && text.some((one) => one.includes(`'${name}'`) || one.includes(`"${name}"`))
  })
}

/** The cookie of a session: `SESSION_COOKIE_NAME = 'shop_session'` */
export const sessionOf = once((tracer: Tracing) =>
  signInWithCookie(plainTextOf(settingNamed(tracer, 'SESSION_COOKIE_NAME')) || 'sessionid'),
)

/** What it says of the REST framework. */
export const settingsOf = (tracer: Tracing): Value | undefined => settingNamed(tracer, 'REST_FRAMEWORK')

/** Names in the settings that count only where another one says so: `if CLOSED: MIDDLEWARE.append('shop.Door')` */
const switched = once((tracer: Tracing): ReadonlyMap<string, string> => {
  const all = new Map<string, string>()
  for (const { path } of settingsFiles(tracer)) {
    const text = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    for (const [, name = '', body = ''] of text.matchAll(/^if (\w+):[^\n]*\n((?:[ \t]+[^\n]*\n|\n)+)/gm))
      for (const [, said = ''] of body.matchAll(/['"]([\w.]+)['"]/g)) all.set(said, name)
  }
  return all
})

/** Whether a program with its usual settings does without this. */
export function isSwitchedOff(tracer: Tracing, name: string): boolean {
  const by = switched(tracer).get(name)
  const said = by === undefined ? undefined : settingNamed(tracer, by)
  return said?.is === 'constant' && said.value === false
}
