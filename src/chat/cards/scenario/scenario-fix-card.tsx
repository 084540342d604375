/*
 * Shows a proposed change of a plan with its summary and the full instruction, and a button that
 * sends 'apply'.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../ui-kit/button'
import { Wrench } from '../../../ui-kit/icons'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import './scenario-cards.css'

/** A change of a plan that the assistant proposes after it has looked into a failure. */
export default memo(function ScenarioFixCard({ card, act, disabled }: CardProps<'scenario-fix'>) {
  const { t } = useTranslation()
  // `applied` belongs to the card and isn't set by the click. The button gives way to the note
  // about the applied change when the card comes back with it, so until then `disabled` is what
  // holds back a second click.
  const { summary, instruction, applied } = card
  return (
    <CardFrame icon={<Wrench />} title={summary} status={applied && 'applied'}>
      <p className="kr-scenario-remark">{t('aiChat.cards.scenario.suggestedFix')}</p>
      <p className="kr-card-detail kr-scenario-instruction">{instruction}</p>
      <footer>
        <p>{t(`aiChat.cards.scenario.${applied ? 'appliedToScenario' : 'updatesPlan'}`)}</p>
        {!applied && (
          <Button size="xs" variant="primary" disabled={disabled} onClick={() => act('apply')}>
            {t('aiChat.cards.scenario.updateScenario')}
          </Button>
        )}
      </footer>
    </CardFrame>
  )
})
