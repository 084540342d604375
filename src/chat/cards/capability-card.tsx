/*
 * Draws groups of entries as a menu and reports each press through `act`: an entry hands over its
 * whole item, the two other buttons a word. If `first` is given, the entries it names come on top,
 * beside an offer to connect a model, and the rest is folded away. Otherwise the groups stand
 * open, one after another. While `disabled`, entries and refreshing are blocked, but connecting is
 * not.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { OperationRef } from '../../request/operation-ref'
import { IconButton } from '../../ui-kit/icon-button'
import {
  ArrowUpRight,
  ChevronRight,
  FlaskConical,
  type Icon,
  PencilRuler,
  RefreshCw,
  Route,
  ShieldCheck,
  Wrench,
} from '../../ui-kit/icons'
import type { CapabilityItem } from '../model/cards'
import type { CardProps } from './card-actions'
import './capability-card.css'

/**
 * The keys also decide which groups get a section: one with another id is left out of `sections`.
 */
const icons: Record<string, Icon> = {
  design: PencilRuler,
  test: FlaskConical,
  scenario: Route,
  quality: ShieldCheck,
  advanced: Wrench,
}

/** The menu of what can be done with the document. */
export default memo(function CapabilityCard({ card, act, disabled }: CardProps<'capability'>) {
  const { t } = useTranslation()
  const { greeting, subtitle, groups, first, links = [] } = card
  const entry = (group: string, item: CapabilityItem) => (
    <Entry key={item.itemId} group={group} item={item} disabled={disabled} onClick={() => act(item)} />
  )
  // Without `first` the comparison gives false for every item, so all of them stay in their
  // groups.
  const isFirst = ({ itemId }: CapabilityItem) => first?.includes(itemId) === true
  const sections = groups.map(({ id, items }) => {
    // With Design, Tidy up and Explain in a group and Explain in `first`, two remain here. If none
    // remains, the heading goes too.
    const others = items.filter((item) => !isFirst(item))
    if (!icons[id] || others.length === 0) return null
    return (
      <section key={id}>
        <h4>{t(`aiChat.cards.capability.group.${id}`)}</h4>
        {others.map((item) => entry(id, item))}
      </section>
    )
  })
  // Wanted entries follow the order of `first`, not that of the groups, and an id that no group
  // has draws nothing. An empty `first` still counts as given.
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
        {first && (
          <p>
            {t('aiModel.none')}{' '}
            <button type="button" className="kr-capability-connect" onClick={() => act('connect')}>
              {t('aiModel.notConnected')}
            </button>
          </p>
        )}
      </header>
      {first ? (
        <>
          <section>
            {first.map((wanted) =>
              groups.flatMap(({ id, items }) =>
                items.filter(({ itemId }) => itemId === wanted).map((item) => entry(id, item)),
              ),
            )}
          </section>
          <details>
            <summary>{t('baseUi.showMore')}</summary>
            {sections}
          </details>
        </>
      ) : (
        sections
      )}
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

interface EntryProps {
  group: string
  item: CapabilityItem
  disabled: boolean
  onClick: () => void
}

function Entry({ group, item: { title, badge, detail, refs, recommended }, disabled, onClick }: EntryProps) {
  // The capital letter is needed: JSX takes a lowercase name for an HTML tag.
  const Icon = icons[group]!
  // React writes `data-recommended` as "false" for false and leaves it out for undefined, so
  // styles have to compare its value.
  return (
    <button type="button" disabled={disabled} data-recommended={recommended} onClick={onClick}>
      <Icon aria-hidden="true" />
      <span>
        <strong>{title}</strong>
        {badge && <mark>{badge}</mark>}
        {detail && <small>{detail}</small>}
        {refs.length > 0 && (
          <span className="kr-capability-refs">
            {refs.map((ref) => (
              <OperationRef key={ref} value={ref} />
            ))}
          </span>
        )}
      </span>
      <ChevronRight aria-hidden="true" className="kr-directional" />
    </button>
  )
}
