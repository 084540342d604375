import { useLayoutEffect, useMemo, useState } from 'react'
import { errorText } from '../../base/error-text'
import { i18n } from '../../locales/i18n'
import { sendable } from '../../snippets/client-code'
import { generate } from '../../snippets/generate'
import { Notice } from '../../ui-kit/notice'
import type { DebugSession } from '../session/debug-session'
import { ClientCodeView } from './client-code-view'
import { snippetRequestFromSession } from './snippet-request-from-session'

interface ClientCodePreviewProps {
  session: DebugSession
  /** No language has a program for the request as it is. */
  onBroken: () => void
}

/** The request as it was when the dialog opened, in the language of choice. */
export default function ClientCodePreview({ session, onBroken }: ClientCodePreviewProps) {
  const [built] = useState(() => attempt(() => sendable(snippetRequestFromSession(session, i18n.t))))
  const [target, setTarget] = useState({ language: 'shell', client: 'curl' })
  const code = useMemo(
    () => ('error' in built ? built : attempt(() => generate({ ...target, request: built.value }))),
    [built, target],
  )
  const isBroken = 'error' in built
  useLayoutEffect(() => {
    if (isBroken) onBroken()
  }, [isBroken])
  if (isBroken) return <Notice variant="warning">{built.error}</Notice>
  const { method, baseUrl, path } = built.value
  return (
    <ClientCodeView
      endpoint={`${method} ${baseUrl}${path}`}
      {...target}
      code={'error' in code ? '' : code.value}
      problem={'error' in code ? code.error : undefined}
      onChange={setTarget}
    />
  )
}

type Attempt<Value> = { value: Value } | { error: string }

function attempt<Value>(work: () => Value): Attempt<Value> {
  try {
    return { value: work() }
  } catch (error) {
    return { error: errorText(error) }
  }
}
