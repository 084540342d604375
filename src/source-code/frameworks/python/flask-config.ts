/*
 * Models the configuration object of a Flask application, so that a setting read from it yields as
 * much as the program tells about it. Reading the configuration from an application or from
 * `current_app` gives one shared object. Loading calls put a module, class or object at the front
 * of that object's `like` list, while mappings and named arguments are written straight into its
 * members. `prefixSet` doesn't use that object: it searches the source text for a setting, for
 * places that are read before any application was seen.
 */
import type { Call, Native, Property, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { hole, object, oneOf, outside, plainTextOf, text, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

/** Stands for settings that are only known at run time. */
const unsaid = 'flask.unsaid'

/** What applications are told before they start; those of one project share it. */
const configOf: Property = (_, tracer) => config(tracer)
/**
 * The unknown settings are the first entry of `like`, and sources are put in front of them, so
 * they stay the last resort.
 */
const config = once((): Value => ({ ...object([]), like: [outside(unsaid)] }))

/** `config.from_object('shop.config.Production')`, or the class itself, or a file. */
const filled: Native = ({ tracer, self, args, module }) => {
  const config = oneOf(self)
  const said = oneOf(args[0])
  // The ending has to go before slashes become dots: './settings/prod.py' turns into
  // 'settings/prod' and then 'settings.prod'. Without a plain text, the name stays undefined.
  const name = plainTextOf(said)
    ?.replace(/\.py$/, '')
    .replace(/^[./]+/, '')
    .replaceAll('/', '.')
  // 'shop.config.Production' splits into the home 'shop.config' and the type 'Production'. The
  // split counts only if the whole name is no module; a name without a dot leaves both empty.
  const [, home = '', type = ''] = /^(.+)\.(\w+)$/.exec(name ?? '') ?? []
  const file = name === undefined ? undefined : tracer.names.moduleAt(name, module)
  const other = file || !home ? undefined : tracer.names.moduleAt(home, module)
  const found: Value | undefined = file
    ? { is: 'module', modules: [file] }
    : other
      ? tracer.names.exported(other, type, 'value')
      : said
  // Later values take precedence.
  const isNothing = !found || /^(?:text|constant|unknown)$/.test(oneOf(found).is)
  // A text that led to no module is still a text here, and would hide the entries behind it
  // without having any settings.
  if (config.is === 'object' && !isNothing) config.like?.unshift(found)
  return unknown
}

/** `USER_URL_PREFIX = '/user'`, by name; one that is set to several texts tells nothing. */
const settings = once(({ program }: Tracing): Map<string, string | undefined> => {
  // A name with two different texts stays in the map as undefined, so that a third assignment
  // can't bring it back: '/user', '/member', '/user' ends as undefined. The same text twice is
  // kept.
  const found = new Map<string, string | undefined>()
  for (const path of program.paths) {
    if (!path.endsWith('.py') || /(?:^|\/)(?:tests?\b|conftest)|testing/.test(path)) continue
    const code = program.excerpt(path, 1, Number.POSITIVE_INFINITY) ?? ''
    for (const [, name, , said] of code.matchAll(
      /^[ \t]*([A-Z][A-Z\d_]+)\s*=\s*(['"])([^'"\n]*)\2\s*(?:#.*)?$/gm,
    ))
      found.set(name!, found.has(name!) && found.get(name!) !== said ? undefined : said)
  }
  return found
})

/** `register_blueprint(users, url_prefix=app.config['USER_URL_PREFIX'])`, where nobody has seen the application yet. */
export function prefixSet({ tracer, module, line }: Call): Value | undefined {
  const code = tracer.program.excerpt(module.path, line, line + 4) ?? ''
  // The search ends at the first closing bracket, so it can't run on into the arguments of a
  // following call.
  const [, name] = /^[^)]*?\burl_prefix\s*=\s*[\w.]*config(?:\.get\(|\[)\s*['"](\w+)['"]/.exec(code) ?? []
  const said = name === undefined ? undefined : settings(tracer).get(name)
  return said === undefined ? undefined : text(said)
}

export const configCalls: Record<string, Native> = {
  ...each('object.from_object object.from_pyfile', filled),
  'object.from_mapping': ({ self, args, named }) => {
    const [config, other] = [self, args[0]].map(oneOf)
    if (config?.is !== 'object') return unknown
    const said = other?.is === 'object' ? other.members : []
    // Named arguments come last and so win over the same names in the mapping.
    for (const [name, value] of [...said, ...named]) config.members.set(name, value)
    return unknown
  },
}

export const configMembers: Record<string, Property> = {
  ...each('flask.Flask.config flask.current_app.config', configOf),
  [`${unsaid}.*`]: (_, __, name) => (/^[A-Z]/.test(name) ? text(hole(name)) : unknown),
}
