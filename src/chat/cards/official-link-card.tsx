/*
 * Shows a link with its label, an optional description and its address as readable text. Copying
 * the address happens here through `useCopy`, while opening it is left to whoever handles the
 * 'open' action, so a click on that button does nothing by itself.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { ArrowUpRight, Check, Copy, Link2 } from '../../ui-kit/icons'
import { useCopy } from '../../ui-kit/use-copy'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

export default memo(function OfficialLinkCard({ card, act }: CardProps<'official-link'>) {
  const { t } = useTranslation()
  const { outcome, copy } = useCopy(1600)
  // Any outcome other than 'copied' keeps the copy icon and label, so a copy that failed isn't
  // shown as done.
  const isCopied = outcome === 'copied'
  return (
    <CardFrame icon={<Link2 />} title={card.label}>
      {card.description && <p>{card.description}</p>}
      <p className="kr-card-address" title={card.url}>
        {card.url}
      </p>
      <footer>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={isCopied ? <Check /> : <Copy />}
          onClick={() => void copy(card.url)}
        >
          {t(`aiChat.cards.officialLink.${isCopied ? 'copied' : 'copyLink'}`)}
        </Button>
        <Button size="xs" variant="primary" leadingIcon={<ArrowUpRight />} onClick={() => act('open')}>
          {t('aiChat.cards.officialLink.openBrowser')}
        </Button>
      </footer>
    </CardFrame>
  )
})
