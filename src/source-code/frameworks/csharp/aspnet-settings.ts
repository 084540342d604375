/*
 * Answers reads of .NET configuration while a program is traced, by looking the names up in the
 * JSON settings files of that program. Keys become colon paths such as `Api:Prefix`; a section is
 * carried as an outside value whose first argument is its full path, so nested reads only have to
 * join names. Reads of single values go straight to `settingNamed`, while typed reads make an
 * object of the class and let `fill` overwrite its fields. Options take two steps: `noteOptions`
 * must have noted the section of a type before `held` can hand out its value.
 */
import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import type { TypeCode } from '../../code'
import { projectAround, projectsWith } from '../../program/links/csharp'
import { sharedFolders } from '../../program/links/paths'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../../program/natives'
import { once } from '../../program/once'
import { oneOf, outside, plainTextOf, type Typed, text, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'

// `configuration["Api:Prefix"]` is said in `appsettings.json`.

const file = /(?:^|\/)(?:appsettings|Configuration\/App)\.json$/

/**
 * Only a `//` at the start of a line or after white space counts as a comment, so one that follows
 * a colon inside a web address stays. With `json: true` a repeated key takes its last value
 * instead of throwing.
 */
function tryJson(source: string): unknown {
  try {
    // People write comments into it, which the framework allows.
    return load(source.replace(/(?:^|\s)\/\/.*$/gm, ''), { json: true })
  } catch {
    return undefined // not valid JSON, perhaps half written
  }
}

/** Each program has settings of its own; those beside the one that is being started hold. */
export function settingNamed({ program, started: first }: Tracing, name: string): string | undefined {
  const started = first?.path ?? ''
  const all = [...program.settings.keys()].filter((path) => file.test(path))
  // An empty result means there is no project to compare with; `isOwn` then fails for each path,
  // and all settings files stay in play.
  const own = projectAround(program, started)
  const isOwn = (path: string) => own !== '' && projectAround(program, path) === own
  // What a program with settings of its own leaves out may be said by what it is built of, and by no other program.
  const parts = all.some(isOwn) ? projectsWith(program, started) : undefined
  const files = parts ? all.filter((path) => parts.has(projectAround(program, path))) : all
  // Files that share more folders with the started one come first, and the first that has a plain
  // value wins.
  const nearest = files.sort((one, other) => sharedFolders(other, started) - sharedFolders(one, started))
  for (const path of nearest) {
    let found = tryJson(program.settings.get(path)!)
    for (const part of name.split(':')) {
      // Keys of .NET configuration ignore case, so `api:prefix` finds `Prefix` under `Api`.
      const key = Object.keys(recordOf(found)).find((one) => one.toLowerCase() === part.toLowerCase())
      found = key === undefined ? undefined : recordOf(found)[key]
    }
    // A name that leads to a group, such as `Api` alone, is no answer, and the next nearest file
    // is asked. Numbers become text: `8080` gives "8080".
    if (found !== undefined && !isRecord(found)) return String(found)
  }
  return undefined
}

/** `configuration.GetSection("Api")["Prefix"]` */
const within = (self: Value | undefined, name: string): string => {
  // On the section `Api` the name `Prefix` becomes `Api:Prefix`; on the root configuration it
  // stays as it is.
  const one = oneOf(self)
  return one.is === 'outside' && one.path === section ? `${plainTextOf(one.args?.[0])}:${name}` : name
}
const section = 'IConfigurationSection'

const item: Property = (self, tracer, name) => {
  const said = settingNamed(tracer, within(self, name))
  return said === undefined ? undefined : text(said)
}

/** `configuration.GetValue<string>("Api:Prefix", "api")` */
const getValue: Native = ({ tracer, args, self }) => {
  const name = plainTextOf(args[0])
  const said = name === undefined ? undefined : settingNamed(tracer, within(self, name))
  // The fallback argument is also used where the name itself can't be read.
  return said === undefined ? args[1] : text(said)
}

const getSection: Native = ({ args, self }) => {
  const name = plainTextOf(args[0])
  // The full path is kept, not just the last name: `GetSection("Api").GetSection("V1")` holds
  // `Api:V1`.
  return name === undefined ? undefined : outside(section, { args: [text(within(self, name))] })
}

/**
 * Bounds the nesting in `fill`: a class with a field of its own type would otherwise be made
 * without end.
 */
const deepest = 4

/** Gives a thing what the settings say of it, where the program would have its usual values. */
function fill(tracer: Tracing, owner: Value, start: string, depth = 0): void {
  const meaning = owner.is === 'object' && owner.type ? tracer.meanings.of(owner.type) : undefined
  if (owner.is !== 'object' || meaning?.is !== 'defined') return
  for (const { name, type, fixed, computed } of meaning.code.fields) {
    if (fixed || computed) continue
    // An empty start means the root of the settings, where a field is looked up by its bare name.
    const path = start ? `${start}:${name}` : name
    const said = settingNamed(tracer, path)
    if (said !== undefined) {
      owner.members.set(name, text(said))
      continue
    }
    const known = owner.members.get(name)
    // An object that the program has already put there is kept and filled further, so that its
    // other values survive; only without one is a new one made from the declared type.
    const inner = known?.is === 'object' ? known : type && made(tracer, { type, module: meaning.module })
    if (inner?.is !== 'object' || depth === deepest) continue
    // Set before it is filled, so the inner object is there even if the settings say nothing of
    // it.
    owner.members.set(name, inner)
    fill(tracer, inner, path, depth + 1)
  }
}

function made(tracer: Tracing, typed: Typed): Value | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined' || meaning.code.sort !== 'class') return undefined
  const { code, module } = meaning
  // Calls the class without arguments; `fill` has to come afterwards, so that the settings win
  // over what the class sets itself.
  return tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
}

const sectionIn = (value: Value | undefined): string | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === section ? plainTextOf(one.args?.[0]) : undefined
}

/** `configuration.GetSection("Api").Get<ApiSettings>()` */
const get: Native = ({ tracer, self, types }) => {
  const value = types[0] && made(tracer, types[0])
  // Without a section the whole configuration is bound, from its root.
  if (value) fill(tracer, value, sectionIn(self) ?? '')
  return value
}

/** `configuration.GetSection("Api").Bind(settings)`, `configuration.Bind("Api", settings)` */
const bind: Native = ({ tracer, self, args }) => {
  const name = args.length > 1 ? plainTextOf(args[0]) : undefined
  // The target is the last argument in both forms. It is changed in place, which is why nothing is
  // returned.
  fill(tracer, oneOf(args.at(-1)), name ?? sectionIn(self) ?? '')
  return undefined
}

const sectionsOf = once((): Map<TypeCode, string> => new Map())

/** `services.Configure<ApiOptions>(configuration.GetSection("Api"))` */
export function noteOptions({ tracer, args, types }: Call): void {
  const meaning = types[0] && tracer.meanings.of(types[0])
  // Takes the first argument that is a section, wherever it stands, so a name given before it does
  // no harm. A later call for the same type replaces the earlier section.
  const name = args.map(sectionIn).find((one) => one !== undefined)
  if (meaning?.is === 'defined' && name !== undefined) sectionsOf(tracer).set(meaning.code, name)
}

const optionsBuilder = 'OptionsBuilder'

/** `services.AddOptions<ApiOptions>().BindConfiguration("Api")`, or `.Bind(configuration.GetSection("Api"))` */
const bindOptions: Native = (call) => {
  const { self, args } = call
  const types = (self?.is === 'outside' && self.types) || []
  const name = plainTextOf(args[0])
  // A plain name is wrapped as a section, so that `noteOptions` reads both forms alike. The type
  // comes from the builder, since these calls don't repeat it.
  noteOptions({ ...call, types: [...types], args: name === undefined ? args : [outside(section, { args })] })
  return self
}

/** What `IOptions<ApiOptions>` holds. */
const held: Property = (self, tracer) => {
  const typed = self.is === 'outside' ? self.types?.[0] : undefined
  const meaning = typed && tracer.meanings.of(typed)
  // Without a noted section the value stays undefined, rather than an object with only its usual
  // values.
  const start = meaning?.is === 'defined' ? sectionsOf(tracer).get(meaning.code) : undefined
  const value = start === undefined ? undefined : made(tracer, typed!)
  if (value) fill(tracer, value, start!)
  return value
}

const holders = [
  'IConfiguration',
  'IConfigurationRoot',
  'ConfigurationManager',
  'WebApplication.Configuration',
  'WebApplicationBuilder.Configuration',
  section,
]

/**
 * Calls on the options builder that aren't known return the builder itself, so a `Bind` later in
 * the chain still finds the type.
 */
export const settings: Knowledge = {
  calls: {
    ...methodsOf(holders, {
      GetValue: getValue,
      ...each('GetSection GetRequiredSection', getSection),
      Get: get,
      Bind: bind,
    }),
    'any.AddOptions': ({ types: [type] }) => type && outside(optionsBuilder, { types: [type] }),
    ...methodsOf([optionsBuilder], {
      ...each('Bind BindConfiguration', bindOptions),
      '*': ({ self }) => self,
    }),
  },
  members: {
    ...methodsOf(['IOptions', 'IOptionsSnapshot'], { Value: held }),
    'IOptionsMonitor.CurrentValue': held,
    ...Object.fromEntries(holders.map((name) => [`${name}.*`, item])),
    // `configuration.GetSection("Api:Prefix").Value`
    [`${section}.Value`]: (self, tracer) => {
      // The argument is already the full path, so `item` gets `unknown` as its owner; with the
      // section itself, the path would be put before it a second time.
      const name = self.is === 'outside' ? plainTextOf(self.args?.[0]) : undefined
      return name === undefined ? undefined : item(unknown, tracer, name)
    },
  },
}
