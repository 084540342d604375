/*
 * Lists operations as buttons; a click hands the `ref` of its operation to `act`. The same `ref`
 * is the React key of the row, so it has to be unique within the list.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { protocolName } from '../../openapi/operation-protocol'
import { RequestMark } from '../../request/request-mark'
import { List, Lock } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

export default memo(function OperationListCard({ card, act, disabled }: CardProps<'operation-list'>) {
  const { t } = useTranslation()
  // `count` comes with the card and isn't taken from the length of `operations`, so the heading
  // can tell more than there are rows. A missing `truncated` counts as 0 and leaves out the
  // closing note; with 20 the note is shown with that number.
  const { title, operations, count, truncated = 0 } = card
  return (
    <CardFrame icon={<List />} title={title} aside={t('aiChat.cards.operationList.operation', { count })}>
      <ul className="kr-card-operations">
        {operations.map(({ ref, method, path, summary, protocol, secured }) => (
          <li key={ref}>
            <button
              type="button"
              disabled={disabled}
              title={summary || t('aiChat.cards.operationList.previewRef', { ref })}
              onClick={() => act(ref)}
            >
              <RequestMark spoken protocol="http" method={method} />
              <code>{path}</code>
              {protocol !== 'http' && <em>{protocolName(protocol)}</em>}
              {secured && <Lock role="img" aria-label={t('aiChat.cards.operationList.requiresSecurity')} />}
              {summary && <small>{summary}</small>}
            </button>
          </li>
        ))}
      </ul>
      {truncated > 0 && <p>{t('aiChat.cards.operationList.moreNote', { count: truncated })}</p>}
    </CardFrame>
  )
})
