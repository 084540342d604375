import { pathBeside } from '../../base/file-path'
import { inBraces } from '../../base/names-in-braces'
import { isPlainWord } from '../../base/plain-word'
import { isRecord, type JsonObject } from '../../base/record'
import { isSecretValue } from '../../base/secret-name'
import { uniqueName } from '../../base/unique-name'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { publicSettings } from '../../openapi/secrets/document'
import { withoutKnown } from '../../openapi/secrets/secrets-of-document'
import type { StandIn } from '../../openapi/secrets/stand-in'
import { publicValue } from '../../openapi/secrets/value'
import { stripDebugRequest } from '../../openapi/strip-debug-request'
import { addressWithoutSignIn } from './credentials-of-request'

/** Values that are secret wherever they stand, with the variables that hold them. */
export type NamedSecrets = ReadonlyMap<string, string | undefined>

/** What its user knows, and the document must not say. */
export interface Writer {
  secrets?: NamedSecrets
  /** Where the document lies. */
  file?: string | undefined
}

/**
 * What was edited as a request, as its document may hold it, which others read and send: the name of a variable stands in
 * place of each secret, so that whoever lacks it is told which.
 */
export function operationForOthers(
  edited: Operation,
  { secrets: known = new Map(), file }: Writer = {},
): Operation {
  const { names, asVariable } = variablesFor(known)
  const operation = { ...stripDebugRequest(edited) }
  for (const key of PROTOCOLS.map((protocol) => `x-${protocol}`)) {
    const settings = operation[key]
    if (!isRecord(settings)) continue
    const open = withFilesBeside(file, openSettings(settings, asVariable))
    // What one place tells to be secret may stand in the words of another.
    operation[key] = withoutKnown(open, names.keys(), asVariable)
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
function variablesFor(known: NamedSecrets): { names: NamedSecrets; asVariable: StandIn } {
  const names = new Map(known)
  return {
    names,
    asVariable(secret, called = 'secret') {
      const taken = [...names.values()]
      const name = names.get(secret) ?? uniqueName(called, (other) => taken.includes(other))
      names.set(secret, name)
      return inBraces(name)
    },
  }
}

function openSettings({ env, args, callKind: _, ...settings }: JsonObject, asVariable: StandIn): JsonObject {
  const open = publicSettings(settings, asVariable)
  for (const name of ['url', 'endpoint', 'address', 'agentCardUrl']) {
    const address = settings[name]
    if (typeof address === 'string') open[name] = publicValue(addressWithoutSignIn(address), name, asVariable)
  }
  return {
    ...open,
    // A program is started with what stands here: no variable is filled in.
    ...(args !== undefined && {
      args: publicValue(args, '', (_, name = 'secret') => `<${name.replace(/^-+/, '')}>`),
    }),
    ...(env !== undefined && { env: isRecord(env) ? openEnvironment(env) : {} }),
  }
}

const openEnvironment = (env: JsonObject): JsonObject =>
  Object.fromEntries(
    Object.entries(env).map(([name, value]) => {
      const isOpen = !isSecretValue(name, value) && isPlainWord(String(value))
      return [name, isOpen ? value : '']
    }),
  )
