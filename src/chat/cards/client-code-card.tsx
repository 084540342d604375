/*
 * Shows the operation's name and below it the code view, which takes the card's fields as props.
 * `endpoint`, `disabled` and `onChange` stand after the spread, so they win over card fields of
 * the same name.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { ClientCodeView } from '../../debugger/client-code/client-code-view'
import { OperationRef } from '../../request/operation-ref'
import { CodeXml } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

/** A program that calls an operation. */
export default memo(function ClientCodeCard({ card, act, disabled }: CardProps<'client-code'>) {
  const { t } = useTranslation()
  return (
    <CardFrame icon={<CodeXml />} title={t('aiChat.cards.clientCode.title')}>
      <OperationRef value={card.ref} />
      <ClientCodeView {...card} endpoint={card.ref} disabled={disabled} onChange={act} />
    </CardFrame>
  )
})
