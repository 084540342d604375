/*
 * Offers the named requests of an operation in a select and hands the chosen one to the session.
 * Which one is shown is not stored but found anew from the store, so it follows edits made
 * elsewhere.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { ListTree } from '../../ui-kit/icons'
import { isUndoKey } from '../../ui-kit/is-undo-key'
import { Select } from '../../ui-kit/select'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import './named-requests-bar.css'

type NamedRequestsOf = Pick<DebugSession, 'store' | 'namedRequests' | 'choose' | 'takeBack'>

/** The ways to call an operation that somebody has given names; choosing one fills all the editors below. */
export function NamedRequestsBar({ session }: { session: NamedRequestsOf }) {
  const { t } = useTranslation()
  const { store, namedRequests, choose, takeBack } = session
  const named = useMemo(namedRequests, [namedRequests, session])
  // Locked both while a request runs and while a connection is open.
  const isLocked = useDebugSessionStore(store, ({ running, connected }) => running || connected)
  // A request without a URL is recognised by its body and body type, so editing the body brings
  // back the placeholder. One with a URL is recognised by its name. No match gives -1, and an
  // entry with neither URL nor body never matches.
  const shown = useDebugSessionStore(store, ({ summary, body, bodyType }) =>
    named.findIndex(({ name, request = {} }) =>
      request.url === undefined
        ? request.body !== undefined && request.body === body && request.bodyType === bodyType
        : name === summary,
    ),
  )
  if (named.length < 2) return null
  const label = t('debug.schemaEditor.examples')
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the usual keys give back what a choice has replaced
    <div
      className="kr-named-requests"
      onKeyDown={(event) => {
        // The key keeps its usual effect unless something was taken back.
        if (isUndoKey(event) && takeBack()) event.preventDefault()
      }}
    >
      <Select
        size="xs"
        variant="ghost"
        leadingIcon={<ListTree />}
        ariaLabel={label}
        placeholder={label}
        disabled={isLocked}
        value={shown < 0 ? '' : String(shown)}
        options={named.map(({ name }, index) => ({ value: String(index), label: name }))}
        onValueChange={(chosen) => choose(named[Number(chosen)]!)}
      />
    </div>
  )
}
