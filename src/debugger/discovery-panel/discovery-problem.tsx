/*
 * Shows why discovery failed, for as long as the store holds an error. Dismissing the notice
 * clears that error in the store, so it is gone for every reader of it, not just hidden here.
 */
import { useTranslation } from 'react-i18next'
import { Notice } from '../../ui-kit/notice'
import { type DebugSessionStore, useDebugSessionStore } from '../session/debug-session-store'
import { TechnicalDetails } from './technical-details'

/** Why the server could not be asked. */
export function DiscoveryProblem({ store }: { store: DebugSessionStore }) {
  const { t } = useTranslation()
  const problem = useDebugSessionStore(store, ({ discoveryError }) => discoveryError)
  // Nothing is rendered, not even an empty notice, until there is an error.
  if (!problem) return null
  return (
    <Notice
      variant="danger"
      title={t('debug.discovery.discoveryFailed')}
      dismissible
      onDismiss={() => store.setState({ discoveryError: null })}
    >
      {problem.message}
      {problem.details && <TechnicalDetails lines={[problem.details]} />}
    </Notice>
  )
}
