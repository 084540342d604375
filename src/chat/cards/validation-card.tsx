/*
 * Lists the checks of a validation card in their given order, each as an icon for its status and
 * the message beside it.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Check, ShieldQuestion, TriangleAlert, X } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

const icons = { pass: Check, warn: TriangleAlert, error: X }

/** What the model thinks of its own work. */
export default memo(function ValidationCard({ card }: CardProps<'validation'>) {
  const { t } = useTranslation()
  return (
    <CardFrame icon={<ShieldQuestion />} title={t('aiChat.validation.title')}>
      <ul className="kr-card-lines">
        {card.checks.map(({ status, message }) => {
          // A status that the table lacks gets the X of an error, while `data-kind` still carries
          // the status as it came.
          const Icon = icons[status] ?? X
          return (
            <li key={message}>
              <Icon aria-hidden="true" data-kind={status} />
              <span>{message}</span>
            </li>
          )
        })}
      </ul>
    </CardFrame>
  )
})
