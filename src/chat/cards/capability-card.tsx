import {
  ArrowUpRight,
  ChevronRight,
  FlaskConical,
  type LucideIcon,
  PencilRuler,
  RefreshCw,
  Route,
  ShieldCheck,
  Wrench,
} from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { OperationRef } from '../../request/operation-ref'
import { IconButton } from '../../ui-kit/icon-button'
import type { CardProps } from './card-actions'
import './capability-card.css'

const icons: Record<string, LucideIcon> = {
  design: PencilRuler,
  test: FlaskConical,
  scenario: Route,
  quality: ShieldCheck,
  advanced: Wrench,
}

/** The menu of what can be done with the document. */
export default memo(function CapabilityCard({ card, act, disabled }: CardProps<'capability'>) {
  const { t } = useTranslation()
  const { greeting, subtitle, groups, links = [] } = card
  return (
    <section className="kr-capability">
      <header>
        <h3>{greeting}</h3>
        <IconButton
          icon={<RefreshCw />}
          label={t('aiChat.cards.capability.refresh')}
          disabled={disabled}
          onClick={() => act('refresh')}
        />
        {subtitle && <p>{subtitle}</p>}
      </header>
      {groups.map(({ id, items }) => {
        const Icon = icons[id]
        if (!Icon || items.length === 0) return null
        return (
          <section key={id}>
            <h4>{t(`aiChat.cards.capability.group.${id}`)}</h4>
            {items.map((item) => (
              <button
                key={item.itemId}
                type="button"
                disabled={disabled}
                data-recommended={item.recommended}
                onClick={() => act(item)}
              >
                <Icon aria-hidden="true" />
                <span>
                  <strong>{item.title}</strong>
                  {item.badge && <mark>{item.badge}</mark>}
                  {item.detail && <small>{item.detail}</small>}
                  {item.refs.length > 0 && (
                    <span className="kr-capability-refs">
                      {item.refs.map((ref) => (
                        <OperationRef key={ref} value={ref} />
                      ))}
                    </span>
                  )}
                </span>
                <ChevronRight aria-hidden="true" className="kr-directional" />
              </button>
            ))}
          </section>
        )
      })}
      {links.length > 0 && (
        <footer>
          {links.map(({ label, href }) => (
            <a key={href} href={href} target="_blank" rel="noopener noreferrer">
              {label}
              <ArrowUpRight aria-hidden="true" />
            </a>
          ))}
        </footer>
      )}
    </section>
  )
})
