/*
 * Finds the usual values of settings in Go code, so that a path read from them is known. Defaults
 * set with viper are kept in `found` under `viper`, and GetString reads them from there, so it
 * finds only what was set before. Tags and flags give their default only if it starts with a
 * slash.
 */
import { named } from '../code'
import { type Given, type Knowledge, methodsOf, type Native } from '../program/natives'
import { outside, plainTextOf, text, type Value } from '../program/values'

// What a program is set to is known by what the code says for whoever sets nothing.

const keyIn = (value: Value | undefined) => plainTextOf(value)?.toLowerCase() ?? ''

/** `viper.SetDefault("server.prefix", "/api")` */
const setUsual: Native = ({ tracer, args: [key, value] }) => {
  // One map serves every viper value, whichever of them the default was set on.
  const known = (tracer.found.get('viper') ?? new Map()) as Map<string, Value>
  if (value) tracer.found.set('viper', known.set(keyIn(key), value))
  return undefined
}

const setting: Native = ({ tracer, args: [key], module }) => {
  const known = tracer.found.get('viper') as ReadonlyMap<string, Value> | undefined
  // For `server.prefix` the field is `prefix`; it goes along with the string that stands for a
  // setting without a known default.
  const field = plainTextOf(key)?.split('.').at(-1)
  return (
    known?.get(keyIn(key)) ?? {
      is: 'instance',
      typed: { type: named('string'), module },
      ...(field && { field }),
    }
  )
}

/** `env:"BASE_PATH" envDefault:"/api"`; other fields have numbers there. */
const usualPath: Given = ({ args }) => {
  // A default such as `8080` is left out, and the field keeps what its type says.
  const value = args[0]?.value
  return value?.is === 'text' && value.value.startsWith('/') ? text(value.value) : undefined
}

/** `flag.String("prefix", "/api", "where it stands")` */
const flagged: Native = ({ args: [, usual] }) => (plainTextOf(usual)?.startsWith('/') ? usual : undefined)

export const goSettings: Knowledge = {
  given: { envDefault: usualPath, default: usualPath, 'env-default': usualPath },
  calls: {
    ...Object.fromEntries(
      ['viper.New', 'viper.GetViper'].map((name) => [name, () => outside('viper.Viper')]),
    ),
    'flag.String': flagged,
    'pflag.String': flagged,
    ...methodsOf(['viper', 'viper.Viper'], { SetDefault: setUsual, GetString: setting }),
  },
}
