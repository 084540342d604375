/*
 * Takes the session's request once, with and without its secrets, and generates code from
 * whichever of the two is shown. A request that cannot be built at all replaces the view with a
 * notice and tells the dialog, while a failing generator only sets the problem of the chosen
 * client.
 */
import { useLayoutEffect, useMemo, useState } from 'react'
import { errorText } from '../../base/error-text'
import { i18n } from '../../locales/i18n'
import { sameValue } from '../../openapi/text/same-value'
import { sendable } from '../../snippets/client-code'
import { generate } from '../../snippets/generate'
import { Notice } from '../../ui-kit/notice'
import { SecretsToggle } from '../secrets-toggle'
import type { DebugSession } from '../session/debug-session'
import { ClientCodeView } from './client-code-view'
import { snippetRequestFromSession } from './snippet-request-from-session'

interface ClientCodePreviewProps {
  session: DebugSession
  /** No language has a program for the request as it is. */
  onBroken: () => void
}

/**
 * The request as it was when the dialog opened, in the language of choice. Programs are handed on and committed, so its
 * secrets are in them only for those who ask.
 */
export default function ClientCodePreview({ session, onBroken }: ClientCodePreviewProps) {
  const [showsSecrets, setShowsSecrets] = useState(false)
  // The initializer runs on the first render only, so later edits in the session do not change the
  // program. Both forms are built together and therefore describe the same moment.
  const [built] = useState(() => {
    const build = (hidesSecrets: boolean) =>
      attempt(() => sendable(snippetRequestFromSession(session, i18n.t, hidesSecrets)))
    return { open: build(true), whole: build(false) }
  })
  const shown = showsSecrets ? built.whole : built.open
  const [target, setTarget] = useState({ language: 'shell', client: 'curl' })
  // An error from building is handed through; one from generating is caught here, so another
  // language can still be chosen.
  const code = useMemo(
    () => ('error' in shown ? shown : attempt(() => generate({ ...target, request: shown.value }))),
    [shown, target],
  )
  const isBroken = 'error' in shown
  // A layout effect runs before the browser paints, so the dialog does not appear in its large
  // size first.
  useLayoutEffect(() => {
    if (isBroken) onBroken()
  }, [isBroken])
  if (isBroken) return <Notice variant="warning">{shown.error}</Notice>
  const { method, baseUrl, path } = shown.value
  return (
    <ClientCodeView
      endpoint={`${method} ${baseUrl}${path}`}
      {...target}
      code={'error' in code ? '' : code.value}
      problem={'error' in code ? code.error : undefined}
      onChange={setTarget}
    >
      {!sameValue(built.open, built.whole) && (
        <SecretsToggle shows={showsSecrets} onChange={setShowsSecrets} />
      )}
    </ClientCodeView>
  )
}

type Attempt<Value> = { value: Value } | { error: string }

/**
 * Turns a throw into a value, so that it can be kept in state and told apart by its "error" key.
 */
function attempt<Value>(work: () => Value): Attempt<Value> {
  try {
    return { value: work() }
  } catch (error) {
    return { error: errorText(error) }
  }
}
