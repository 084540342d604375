import { hasBraces, namesInBraces } from '../../../base/names-in-braces'
import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import { isSecretName, isSecretValue } from '../../../base/secret-name'
import { tryJson } from '../../../base/try-json'
import { heldBack } from '../request-error'
import { isSecretVariable } from '../variables'
import { queryOf } from './query-rows'
import { isLocalProcess, type RequestContext } from './request-context'
import type { RequestState } from './request-state'

/**
 * Fails where a secret that the request names has no value: files don't bring any along, and a browser forgets them. Its
 * server would only say that nobody is signed in.
 */
export function checkSecrets(context: RequestContext): void {
  const { request, auth, variables, isAsItIs, t } = context
  if (isAsItIs) return
  const missing = isLocalProcess(context) ? missingInProgram(request.protocolConfig) : undefined
  if (missing) throw heldBack('missing_value', t('debug.errors.emptyForProgram', { name: missing }))
  const { url, body, headersText, values, scripts } = request
  const lost = forgottenIn(request)
  if (lost) throw heldBack('missing_value', t('debug.errors.forgottenSecret', { name: lost }))
  const sent = Object.values(values).flatMap(({ enabled, value }) => (enabled ? [value] : []))
  const named = (name: string) =>
    variables.filter((variable) => variable.enabled && variable.name.trim() === name)
  const names = new Set(namesInBraces(JSON.stringify([url, body, headersText, sent, auth])))
  for (const name of names) {
    const known = named(name)
    for (const { value } of known) for (const inner of namesInBraces(value)) names.add(inner)
    const isEmpty = known.some(isSecretVariable) && known.every(({ value }) => !value.trim())
    // A script may well sign in first.
    if (isEmpty && !scripts.before.includes(name))
      throw heldBack('empty_secret', t('debug.errors.emptySecret', { name }))
  }
}

/** What somebody had typed before a restart, which keeps no secrets: an address and additional headers have its name left. */
function forgottenIn({ url, headersText, values }: RequestState): string | undefined {
  const row = Object.entries(values).find(([, { enabled, isForgotten }]) => enabled && isForgotten)
  if (row) return textOf(listOf(tryJson(row[0]))[1])
  const pairs = [...queryOf(url), ...Object.entries(recordOf(tryJson(headersText)))]
  return pairs.find(([name, value]) => value === '' && !hasBraces(name) && isSecretValue(name, value))?.[0]
}

/** Documents have a name in angle brackets among the arguments, and nothing for a variable of the environment. */
function missingInProgram({ args, env }: JsonObject): string | undefined {
  const [, argument] = /(?:^|=|\n)<([\w.-]+)>(?=\n|$)/.exec(listOf(args).join('\n')) ?? []
  const variables = Object.entries(isRecord(env) ? env : {})
  return argument ?? variables.find(([name, value]) => value === '' && isSecretName(name))?.[0]
}
