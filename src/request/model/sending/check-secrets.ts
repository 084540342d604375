import { namesInBraces } from '../../../base/names-in-braces'
import { heldBack } from '../request-error'
import { isSecretVariable } from '../variables'
import type { RequestContext } from './request-context'

/**
 * Fails where a secret that the request names has no value: files don't bring any along, and a browser forgets them. Its
 * server would only say that nobody is signed in.
 */
export function checkSecrets({ request, auth, variables, isAsItIs, t }: RequestContext): void {
  if (isAsItIs) return
  const { url, body, headersText, values, scripts } = request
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
      throw heldBack('missing_value', t('debug.errors.emptySecret', { name }))
  }
}
