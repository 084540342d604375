import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { GoneList } from '../../ui-kit/gone-list'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { TextArea } from '../../ui-kit/text-area'

export interface Proposal {
  summary: string
  /** The assistant's message that holds the change. */
  cardId: string
  /** The document as it would be. */
  spec: unknown
  /** What it deletes. */
  gone?: readonly string[]
  /** Whole endpoints or components are among that. */
  isDeleting?: boolean
  /** What the user wants to be different. */
  revisionText: string
  onRevisionTextChange: (text: string) => void
  onSendRevision: () => void
  onApply: (cardId: string) => void
  onClose: () => void
  /** The assistant is at work. */
  actionsDisabled?: boolean
}

/** A change that the assistant proposes, and a field to ask for another one. */
export function ProposalPreview({ proposal, children }: { proposal: Proposal; children: ReactNode }) {
  const { t } = useTranslation()
  const { revisionText, actionsDisabled = false, onSendRevision, onClose } = proposal
  const placeholder = t('preview.revisionPlaceholder')
  return (
    <section className="kr-proposal" aria-label={t('preview.proposalPreviewHead')}>
      <header>
        <span>
          {t('preview.proposalPreviewHead')} <strong>{proposal.summary}</strong>{' '}
          <em>{t('preview.notAppliedYet')}</em>
        </span>
        <IconButton icon={<X />} label={t('preview.closeProposalPreview')} onClick={onClose} />
      </header>
      <GoneList parts={proposal.gone ?? []} />
      {children}
      <footer>
        <TextArea
          rows={2}
          aria-label={placeholder}
          placeholder={placeholder}
          value={revisionText}
          onChange={({ target }) => proposal.onRevisionTextChange(target.value)}
          onKeyDown={(event) => {
            // The Enter that ends a composition belongs to the input method.
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
            event.preventDefault()
            onSendRevision()
          }}
        />
        <Button variant="ghost" onClick={onClose}>
          {t('common.back')}
        </Button>
        <Button
          variant={proposal.isDeleting ? 'danger' : 'secondary'}
          disabled={actionsDisabled}
          onClick={() => proposal.onApply(proposal.cardId)}
        >
          {t(proposal.isDeleting ? 'aiChat.patch.applyDeleting' : 'preview.applyNow')}
        </Button>
        <Button variant="primary" disabled={actionsDisabled || !revisionText.trim()} onClick={onSendRevision}>
          {t('preview.sendRevision')}
        </Button>
      </footer>
    </section>
  )
}
