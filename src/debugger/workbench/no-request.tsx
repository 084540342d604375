/*
 * Fills the place of a request while none is open, with one of four screens. Selectors on the
 * active specification decide in a fixed order: no document, a text that can't be read, a document
 * that may have operations, and one without paths. Each check relies on the earlier ones having
 * returned, so their order must stay. An operation added from the last screen is made the current
 * one and then handed to the caller.
 */
import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { BrokenText } from '../../documents/active-document/broken-text'
import { openInTest } from '../../documents/active-document/current-operation'
import { FirstDocument } from '../../documents/import/first-document'
import type { NavigationNode } from '../../openapi/navigation/node'
import { useShortcutTitle } from '../../platform/shortcuts/use-shortcut-keys'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { FlaskConical, Zap } from '../../ui-kit/icons'
import { NewOperationButton } from '../add-request/new-operation-button'
import { openNewRequest } from '../tabs/workspace-tabs'

interface NoRequestProps {
  documentId: string
  /**
   * Called with the node of an operation that was added here, not for a quick request.
   */
  onOpen: (node: NavigationNode) => void
}

/** While no request is open: what there is to begin with. */
export function NoRequest({ documentId, onOpen }: NoRequestProps) {
  const { t } = useTranslation()
  const hasDocument = useActiveSpec((spec) => spec.documentId !== null)
  // True for a document with no paths, be it an empty object or none at all. A falsy document
  // passes through as it is, so the check for not being empty also holds while nothing has been
  // read.
  const isEmpty = useActiveSpec(({ document }) => document && Object.keys(document.paths ?? {}).length === 0)
  // A broken text alone is not enough: while a document is still at hand, the screens go by that.
  const isUnreadable = useActiveSpec(({ document, isBroken }) => isBroken && !document)
  if (!hasDocument) {
    return (
      <EmptyState
        icon={<FlaskConical />}
        title={t('debug.discovery.noEndpointTitle')}
        description={t('debug.discovery.noDocumentDesc')}
        action={
          <>
            <FirstDocument />
            <QuickRequest />
          </>
        }
      />
    )
  }
  if (isUnreadable) return <BrokenText />
  if (!isEmpty) {
    return (
      <EmptyState
        icon={<FlaskConical />}
        title={t('debug.discovery.noEndpointTitle')}
        description={t('debug.discovery.noEndpointDesc')}
        action={<QuickRequest />}
      />
    )
  }
  const begin = (node: NavigationNode) => {
    // A node without metadata gives an empty path and method instead of throwing.
    const { path = '', method = '' } = node.metadata ?? {}
    openInTest({ path, method })
    onOpen(node)
  }
  return (
    <EmptyState icon={<FlaskConical />} title={t('preview.emptyTitle')} description={t('preview.emptyText')}>
      <NewOperationButton documentId={documentId} onAdded={begin} />
      <QuickRequest />
    </EmptyState>
  )
}

/** For an address that stands in no document. */
function QuickRequest() {
  const { t } = useTranslation()
  const label = t('shortcuts.actions.file.newRequest')
  return (
    <Button
      leadingIcon={<Zap />}
      title={useShortcutTitle('file.newRequest', label)}
      onClick={() => void openNewRequest('http')}
    >
      {label}
    </Button>
  )
}
