import { useTranslation } from 'react-i18next'
import { OperationRef } from '../../../request/operation-ref'
import { IconButton } from '../../../ui-kit/icon-button'
import { Quote } from '../../../ui-kit/icons'

interface EndpointChipProps {
  /** "GET /pets"; without a method it can't be opened. */
  value: string
  onOpen: (ref: string) => void
  /** Makes it what the next message is about. */
  onQuote?: (ref: string) => void
}

/** The operation that a step calls, and the way to it. */
export function EndpointChip({ value, onOpen, onQuote }: EndpointChipProps) {
  const { t } = useTranslation()
  if (!/^\S+ /.test(value)) return <OperationRef value={value} />
  return (
    <span className="kr-scenario-endpoint">
      <button
        type="button"
        title={t('aiChat.cards.scenario.previewRef', { ref: value })}
        onClick={() => onOpen(value)}
      >
        <OperationRef value={value} />
      </button>
      {onQuote && (
        <IconButton
          icon={<Quote />}
          label={t('aiChat.cards.scenario.quoteAria', { ref: value })}
          title={t('aiChat.cards.scenario.quoteTitle', { ref: value })}
          onClick={() => onQuote(value)}
        />
      )}
    </span>
  )
}
