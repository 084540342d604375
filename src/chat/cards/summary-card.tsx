/*
 * Lists the items of a summary, one line for each pair of action and target, with a translated
 * word for the action.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { ListChecks } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

export default memo(function SummaryCard({ card }: CardProps<'summary'>) {
  const { t } = useTranslation()
  // An action without an entry here is shown as it came, through the fallback in the list, so a
  // new kind still gets a line.
  const labels: Record<string, string> = {
    add: t('aiChat.patchAction.add'),
    modify: t('aiChat.patchAction.modify'),
    delete: t('aiChat.patchAction.delete'),
  }
  return (
    <CardFrame icon={<ListChecks />} title={t('aiChat.summary.title')}>
      <ul className="kr-card-lines">
        {card.items.map(({ action, target }) => (
          <li key={`${action} ${target}`}>
            <mark data-kind={action}>{labels[action] ?? action}</mark>
            <code>{target}</code>
          </li>
        ))}
      </ul>
    </CardFrame>
  )
})
