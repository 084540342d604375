import { pathBeside } from '../../base/file-path'
import { mapTexts } from '../../base/map-texts'
import { fillBraces, inBraces } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import { isSecretValue, mayNameSecret } from '../../base/secret-name'
import { uniqueName } from '../../base/unique-name'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { publicSettings } from '../../openapi/secrets/document'
import { isKey, isNamedKey, withoutKeys } from '../../openapi/secrets/made-up'
import { withoutKnown } from '../../openapi/secrets/secrets-of-document'
import type { StandIn } from '../../openapi/secrets/stand-in'
import { publicValue } from '../../openapi/secrets/value'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { addressWithoutSignIn } from './credentials-of-request'
import { type KeptWords, withoutWords } from './kept-words'

/** Values that are secret wherever they stand, with the variables that hold them. */
export type NamedSecrets = ReadonlyMap<string, string | undefined>

/** What its user knows, and the document must not say. */
export interface Writer {
  secrets?: NamedSecrets
  /** What only its user can tell to be secret. */
  kept?: KeptWords
  /** Where the document lies. */
  file?: string | undefined
  /** Whether a name already stands for another value, which nobody here may know. */
  isTaken?: (name: string) => boolean
  /** Filled with the secrets that had no variable, and the names that were given to them. */
  given?: Map<string, string>
}

/**
 * What was edited as a request, as its document may hold it, which others read and send: the name of a variable stands in
 * place of each secret, so that whoever lacks it is told which.
 */
export function operationForOthers(
  edited: Operation,
  { secrets = new Map(), kept = new Map(), file, ...writer }: Writer = {},
): Operation {
  const known = new Map([...secrets, ...kept])
  const { names, asVariable } = variablesFor(known, writer)
  const operation = { ...stripDebugRequest(edited) }
  for (const key of PROTOCOLS.map((protocol) => `x-${protocol}`)) {
    const settings = operation[key]
    if (!isRecord(settings)) continue
    const told = withoutWords(settings, kept) as JsonObject
    const open = withFilesBeside(file, openSettings(told, asVariable))
    // What one place tells to be secret may stand in the words of another.
    const { args, ...others } = withoutKnown(open, names.keys(), asVariable) as JsonObject
    operation[key] = { ...others, ...(args !== undefined && { args: asPlaceholders(args, names) }) }
  }
  return withoutKnown(operation, known.keys(), asVariable) as Operation
}

/** Somebody else has the folder of the document somewhere else. */
export function withFilesBeside(file: string | undefined, settings: JsonObject): JsonObject {
  if (!file) return settings
  const paths = ['protoPaths', 'includeDirs'].flatMap((name) =>
    Array.isArray(settings[name])
      ? [[name, settings[name].map((path) => pathBeside(file, String(path)))] as const]
      : [],
  )
  return { ...settings, ...Object.fromEntries(paths) }
}

/** The same secret has one name, and each name one secret. */
function variablesFor(
  known: NamedSecrets,
  { isTaken = () => false, given }: Pick<Writer, 'isTaken' | 'given'>,
): { names: NamedSecrets; asVariable: StandIn } {
  const names = new Map(known)
  return {
    names,
    asVariable(secret, called = 'secret') {
      const named = names.get(secret)
      if (named !== undefined) return inBraces(named)
      const taken = [...names.values()]
      const name = uniqueName(called, (other) => taken.includes(other) || isTaken(other))
      names.set(secret, name)
      given?.set(secret, name)
      return inBraces(name)
    },
  }
}

/** A program is started with its arguments as they stand: no variable is filled in there. */
const asPlaceholder: StandIn = (_, name = 'secret') => `<${name.replace(/^-+/, '')}>`

function asPlaceholders(args: unknown, names: NamedSecrets): unknown {
  const ours = new Set(names.values())
  return mapTexts(args, (text) =>
    fillBraces(text, (name) => (ours.has(name) ? asPlaceholder('', name) : undefined)),
  )
}

function openSettings({ env, args, callKind: _, ...settings }: JsonObject, asVariable: StandIn): JsonObject {
  const open = publicSettings(mapTexts(settings, String, asWritten) as JsonObject, asVariable)
  const { query, variables } = open
  if (isRecord(variables)) {
    open.variables = Object.fromEntries(
      Object.entries(variables).map(([name, value]) => {
        const meaning = meaningOf(name, textOf(query))
        return [name, publicValue(asWritten(value, meaning), meaning, asVariable)]
      }),
    )
  }
  for (const name of ['url', 'endpoint', 'address', 'agentCardUrl']) {
    const address = settings[name]
    if (typeof address === 'string') open[name] = openAddress(address, name, asVariable)
  }
  return {
    ...(mapTexts(open, (text, name) =>
      withoutKeys(text, (key) => (isNamedKey(name, key) ? asVariable(key) : key)),
    ) as JsonObject),
    ...(args !== undefined && {
      args: mapTexts(publicValue(args, '', asPlaceholder), (text) => withoutKeys(text, asPlaceholder)),
    }),
    ...(env !== undefined && { env: isRecord(env) ? openEnvironment(env) : {} }),
  }
}

/** The name of a variable can stand for a text only, and a pin of 0 would go out without a word. */
const asWritten = (value: unknown, name: string): unknown =>
  typeof value === 'number' && isSecretValue(name, value) ? String(value) : value

/** A key can also be a part of the path. */
function openAddress(address: string, name: string, standIn: StandIn): string {
  const openly = publicValue(addressWithoutSignIn(address), name, standIn) as string
  return openly.replace(/(?<=[^/]\/)[\w~-]+/g, (part) => (isKey(part) ? standIn(part) : part))
}

/** A variable may have any name: the argument that it fills, or its type, tells what it is. */
function meaningOf(variable: string, query: string): string {
  const uses = query.matchAll(/(\w+)\s*:\s*\$(\w+)|\$(\w+)\s*:\s*\[?(\w+)/g)
  const told = Array.from(uses, ([, argument, filled, declared, type]) =>
    (filled ?? declared) === variable ? (argument ?? type!) : '',
  )
  return [variable, ...told].find(mayNameSecret) ?? variable
}

const openEnvironment = (env: JsonObject): JsonObject =>
  Object.fromEntries(
    Object.entries(env).map(([name, value]) => {
      const text = String(value)
      const isOpen =
        !isSecretValue(name, value) && isPlainWord(text) && openAddress(text, name, asPlaceholder) === text
      return [name, isOpen ? value : '']
    }),
  )
