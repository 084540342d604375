/*
 * Draws a card's actions as buttons and hands the pressed action, whole, to `act`. Labels double
 * as React keys, so those of one card must differ.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Sparkles } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

/** What to do next. */
export default memo(function ActionCard({ card, act, disabled }: CardProps<'action'>) {
  const { t } = useTranslation()
  // The first action is the main one, drawn last: A, B, C become B, C, A, with A primary. An empty
  // list gives two empty parts and no button.
  const [main, others] = [card.actions.slice(0, 1), card.actions.slice(1)]
  return (
    <CardFrame icon={<Sparkles />} title={card.title}>
      {card.description && <p>{card.description}</p>}
      <footer>
        {[...others, ...main].map((action) => {
          // That route needs `window.mockApi`; without it the button is disabled and its title
          // says why.
          const isMissing = 'route' in action && action.route === '/mock' && !window.mockApi
          return (
            <Button
              key={action.label}
              size="xs"
              variant={main.includes(action) ? 'primary' : 'secondary'}
              disabled={disabled || isMissing}
              title={isMissing ? t('aiChat.action.mockDesktopOnly') : action.label}
              onClick={() => act(action)}
            >
              {action.label}
              {/* A model has written both: the label may say something else. */}
              {'command' in action && <code dir="ltr">{action.command}</code>}
            </Button>
          )
        })}
      </footer>
    </CardFrame>
  )
})
