/*
 * Follows Go settings and command flags, so that a path prefix read from them gets the default the
 * code gives it. Defaults go into one of two maps looked up by tracer, under lowercase keys; a
 * later read returns the stored value, or else a string instance called after the key. Lookups
 * happen as a call is traced, so a default counts only for reads traced after it. Unmarshalling
 * copies matching defaults into the fields of a struct, level by level.
 */
import { named } from '../code'
import { type Given, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { once } from '../program/once'
import {
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  plainTextOf,
  text,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'
import { goName } from '../types/go'

// A setting is taken to have the default value that the code gives it.

const keyIn = (value: Value | undefined) => plainTextOf(value)?.toLowerCase() ?? ''

/**
 * The whole dotted key is kept in lowercase, so `Server.Prefix` and `server.prefix` are one entry.
 */
const usualValues = once((): Map<string, Value> => new Map())
/**
 * Kept apart from the settings, so that a flag and a setting of the same name don't answer for
 * each other.
 */
const flags = once((): Map<string, Value> => new Map())

/** `viper.SetDefault("server.prefix", "/api")` */
const setUsual: Native = ({ tracer, args: [key, value] }) => {
  if (value) usualValues(tracer).set(keyIn(key), value)
  return undefined
}

/** All that is known of it is what it is called. */
function namedText(key: Value | undefined, module: Module): Value {
  // `server.prefix` gives the field `prefix`; a key without plain text gives none.
  const field = plainTextOf(key)?.split('.').at(-1)
  return { is: 'instance', typed: { type: named('string'), module }, ...(field && { field }) }
}

const setting: Native = ({ tracer, args: [key], module }) =>
  usualValues(tracer).get(keyIn(key)) ?? namedText(key, module)

/** `viper.Unmarshal(&config)` and `viper.UnmarshalKey("server", &config.Server)` put all of that into a struct. */
function fill(tracer: Tracing, into: Value | undefined, prefix: string): void {
  const known = usualValues(tracer)
  const one = oneOf(into)
  const meaning = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
  // Without a struct definition there are no fields to go through, and the value stays as it was.
  if (one.is !== 'object' || meaning?.is !== 'defined') return
  for (const field of meaning.code.fields) {
    // With the prefix `server.`, a field tagged `Prefix` looks for `server.prefix`; without a tag
    // its own name counts.
    const key = `${prefix}${(goName(field, 'mapstructure')?.name ?? field.name).toLowerCase()}`
    const usual = known.get(key)
    // The dot keeps `serverless.port` from counting as a part of `server`.
    const isAround = [...known.keys()].some((name) => name.startsWith(`${key}.`))
    if (usual) one.members.set(field.name, usual)
    else if (isAround && field.type) {
      const type = field.type.is === 'nullable' ? field.type.of : field.type
      // What an earlier call put there is kept and filled further. The recursion ends even for a
      // struct that contains itself, since each level needs a stored key that starts with a longer
      // prefix.
      const inner = one.members.get(field.name) ?? {
        ...object([]),
        open: true,
        type: { type, module: meaning.module },
      }
      one.members.set(field.name, inner)
      fill(tracer, inner, `${key}.`)
    }
  }
}

/** `&cli.StringFlag{Name: "prefix", Value: "/api"}`, for `c.String("prefix")` */
const flagOfCommand: Native = ({ tracer, args: [made = unknown] }) => {
  const usual = membersOf(made).get('Value')
  // A default such as `/api` is kept; with `8080` nothing is stored, and a read gives the named
  // text instead.
  if (plainTextOf(usual)?.startsWith('/')) flags(tracer).set(keyIn(membersOf(made).get('Name')), usual!)
  return made
}
const ofCommand: Native = ({ tracer, args: [key], module }) =>
  flags(tracer).get(keyIn(key)) ?? namedText(key, module)

/** `env:"BASE_PATH" envDefault:"/api"`; other fields have numbers there. */
const usualPath: Given = ({ args }) => {
  // `/api` and an empty default become texts, while `8080` gives undefined.
  const value = args[0]?.value
  return value?.is === 'text' && /^(?:$|\/)/.test(value.value) ? text(value.value) : undefined
}

/** `flag.String("prefix", "/api", "where it stands")` */
const flagged: Native = ({ args: [, usual] }) => (plainTextOf(usual)?.startsWith('/') ? usual : undefined)

export const goSettings: Knowledge = {
  given: { envDefault: usualPath, default: usualPath, 'env-default': usualPath },
  calls: {
    ...Object.fromEntries(
      ['viper.New', 'viper.GetViper'].map((name) => [name, () => outside('viper.Viper')]),
    ),
    'cli.StringFlag': flagOfCommand,
    ...each('cli.Context.String cli.Command.String', ofCommand),
    'flag.String': flagged,
    'pflag.String': flagged,
    ...methodsOf(['viper', 'viper.Viper'], {
      SetDefault: setUsual,
      GetString: setting,
      ...each('Unmarshal UnmarshalExact', (({ tracer, args }) => fill(tracer, args[0], '')) as Native),
      // `server` becomes the prefix `server.`, under which the fields of the struct are looked up.
      UnmarshalKey: ({ tracer, args: [key, into] }) => fill(tracer, into, `${keyIn(key)}.`),
    }),
  },
}
