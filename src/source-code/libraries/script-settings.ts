import { load } from 'js-yaml'
import { valueOfData } from '../program/data'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../program/natives'
import { once } from '../program/once'
import { objectShape } from '../program/shape'
import {
  isKnown,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  text,
  unknown,
  type Value,
} from '../program/values'
import { saidInExamples } from '../settings-files'
import { each } from '../types/basics'
import { schemaIn } from './written-schemas'

// The base path of a program may be a setting, whose default value is in the code or in a file beside it.

/** Of the many things that a program is told, those that may be a part of an address. */
const isPlace = /PREFIX|BASE|PATH|ROOT|ROUTE|VERSION|API/i
const isAddress = /^\/?[\w.-]+(?:\/[\w.-]+)*\/?$/

const fromExample: Property = (_, { program }, name) => {
  if (!isPlace.test(name)) return undefined
  const said = saidInExamples(program.settings, name)
  return said && isAddress.test(said) ? text(said) : undefined
}

/** `'server.prefix'` names something in something. */
const at = (of: Value | undefined, path: string, { tracer, module }: Pick<Call, 'tracer' | 'module'>) =>
  path.split('.').reduce((owner, name) => owner && tracer.member(owner, name, module), of)

/** What the files of `config/` say for all ways to run the program. */
const usualSettings = once(({ program, names }: Tracing): Value | undefined => {
  const isUsual = /(?:^|\/)config\/default\.\w+$/
  const [path, source = ''] = [...program.settings].find(([one]) => isUsual.test(one)) ?? []
  const file = program.paths.find((one) => isUsual.test(one))
  const module = file === undefined ? undefined : program.module(file)
  const said = module && (names.exported(module, 'default', 'value') ?? names.exported(module, '*', 'value'))
  return path === undefined ? said : valueOfData(tryLoad(source))
})

const tryLoad = (source: string): unknown => {
  try {
    return load(source)
  } catch {
    return undefined // not valid YAML, perhaps half written
  }
}

/** `registerAs('app', () => ({ prefix: 'api' }))` gives what `config.get('app.prefix')` asks for. */
const named = once(
  (): Map<string, { make: Value; module: Module }> => new Map<string, { make: Value; module: Module }>(),
)

/** The same, after reading the files that register settings: what asks for them may stand before all others. */
const registeredLater = once((tracer: Tracing) => {
  const { program, names } = tracer
  for (const file of program.paths) {
    const registers = isOfSettings.test(file) && program.excerpt(file, 1, Number.POSITIVE_INFINITY)
    const module = registers && /\bregisterAs\b/.test(registers) ? program.module(file) : undefined
    if (module) names.exported(module, 'default', 'value')
  }
  return named(tracer)
})
const isOfSettings = /(?:config|settings?)\b.*\.[jt]s$/i

/** What all files of settings say that have it: a program may load them in a way of its own. */
function inFiles(call: Call, path: string): Value | undefined {
  if (!isPlace.test(path)) return undefined
  const said = new Set(settingsFiles(call.tracer).flatMap((one) => plainTextOf(at(one, path, call)) ?? []))
  return said.size === 1 ? text([...said][0]!) : undefined
}
const settingsFiles = once(({ program }: Tracing) =>
  [...program.settings].flatMap(([file, source]) =>
    isOfConfig.test(file) ? [valueOfData(tryLoad(source))] : [],
  ),
)
const isOfConfig = /(?:^|\/)config(?:\/[\w.-]+)?\.(?:json5?|ya?ml)$/

/** `export default () => ({ versions: { api: '3' } })`: those that are loaded without a name. */
const nameless = once(({ program, names }: Tracing): { make: Value; module: Module }[] =>
  program.paths.flatMap((file) => {
    const module = /config/i.test(file) && /\.[jt]s$/.test(file) ? program.module(file) : undefined
    const make = module && names.exported(module, 'default', 'value')
    return module && make?.is === 'function' && make.code.parameters.length === 0 ? [{ make, module }] : []
  }),
)

const asked: Native = (call) => {
  const { tracer, args } = call
  const path = plainTextOf(args[0])
  const usual = oneOf(args[1]).is === 'text' ? args[1] : undefined
  if (path === undefined) return usual
  const [first = '', ...rest] = path.split('.')
  const of = named(tracer).get(first) ?? registeredLater(tracer).get(first)
  const others = !of && (rest.length > 0 || isPlace.test(path)) ? nameless(tracer) : []
  const all = of && tracer.call(of.make, [], of.module)
  const found = all
    ? rest.length > 0
      ? at(all, rest.join('.'), call)
      : all
    : others.map(({ make, module }) => at(tracer.call(make, [], module), path, call)).find(isKnown)
  if (isKnown(found)) return found
  return (
    usual ??
    inFiles(call, path) ??
    fromExample(unknown, tracer, path) ??
    outside(`process.env.${path.replaceAll('.', '_')}`)
  )
}

const registered = '@nestjs/config.Registered'

/** The settings that a container injects by their key. */
export const settingsOf = ({ tracer, module }: Call, key: Value): Value | undefined =>
  key.is === 'outside' && key.path === registered ? tracer.call(key, [], module) : undefined

const told: Native = ({ args }) => {
  const said = membersOf(args.at(-1))
  const parts = ['server', 'client', 'shared'].flatMap((name) => [...membersOf(said.get(name))])
  return shaped(objectShape(new Map(parts.length > 0 ? parts : said)))
}

/** `envSchema({ schema: Type.Object({ PREFIX: Type.String({ default: '/api' }) }) })` */
const described: Native = ({ args }) => {
  const schema = schemaIn(membersOf(args[0]).get('schema'))
  return schema ? shaped(schema) : unknown
}

const variable = 'env-var.Variable'

export const settingsLibrary: Knowledge = {
  calls: {
    convict: ({ args }) => outside('convict.Config', { args }),
    'convict.Config.get': (call) => {
      const self = oneOf(call.self)
      const found = at(
        self.is === 'outside' ? self.args?.[0] : undefined,
        plainTextOf(call.args[0]) ?? '',
        call,
      )
      return membersOf(found).get('default') ?? unknown
    },
    'config.get': (call) => at(usualSettings(call.tracer), plainTextOf(call.args[0]) ?? '', call),
    '@nestjs/config.registerAs': ({ tracer, args, module }) => {
      const name = plainTextOf(args[0])
      if (name !== undefined && args[1]) named(tracer).set(name, { make: args[1], module })
      return outside(registered, { data: args[1] })
    },
    [registered]: ({ tracer, data, module }) => tracer.call(data as Value, [], module),
    ...methodsOf(['@nestjs/config.ConfigService'], each('get getOrThrow', asked)),
    // `cleanEnv(process.env, { PREFIX: str({ default: '/api' }) })`
    ...each('envalid.cleanEnv @t3-oss/env-core.createEnv @t3-oss/env-nextjs.createEnv znv.parseEnv', told),
    ...each('env-schema env-schema.default env-schema.envSchema', described),
    // `env.get('PREFIX').default('/api').asString()`
    'env-var.get': () => outside(variable),
    ...methodsOf([variable], {
      default: ({ args }) => outside(variable, { data: args[0] }),
      ...each('required example', ({ self }: Call) => self),
      ...each('asString asUrlString', (({ self }) => {
        const one = oneOf(self)
        return (one.is === 'outside' && (one.data as Value | undefined)) || unknown
      }) as Native),
    }),
  },
  members: {
    // `app.get(settings.KEY)` is handed what they give.
    [`${registered}.KEY`]: (self) => self,
    'process.env.*': fromExample,
    'config.*': (_, tracer, name) => {
      const found = usualSettings(tracer)
      return found && membersOf(found).get(name)
    },
  },
}
