/*
 * Shows a question with its options. With a single choice a click sends the value at once; with
 * `multiSelect` the clicks are gathered in local state until the confirm button sends them as an
 * array. Once the card is answered, the marks come from the answer's text and no longer from that
 * state, so they are right even after the component was mounted anew.
 */
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Check, CircleHelp } from '../../ui-kit/icons'
import { separatorOf } from '../model/chosen-labels'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

/** A question that the user answers with a click, or with several and a last one. */
export default memo(function QuestionCard({ card, act, disabled }: CardProps<'question'>) {
  const { t } = useTranslation()
  const { question, options, multiSelect, answered = false, answer } = card
  /** In the order of choosing. */
  const [chosen, setChosen] = useState<string[]>([])
  const isOff = disabled || answered
  const between = separatorOf(options)
  // The separator on both sides makes whole labels match: if it is ", ", the answer "Red, Blue"
  // contains "Blue" but not "Blu".
  const isSaid = (label: string) => (between + answer + between).includes(between + label + between)

  const choose = (value: string) => {
    if (!multiSelect) return act(value)
    // A second click takes a value out and a new one goes to the end: clicking A, B, A leaves [B].
    // React needs the new array to notice the change.
    setChosen(chosen.includes(value) ? chosen.filter((other) => other !== value) : [...chosen, value])
  }
  return (
    <CardFrame icon={<CircleHelp />} title={question} status={answered ? 'answered' : undefined}>
      {answered && (
        <p>{answer ? t('aiChat.message.answered', { answer }) : t('aiChat.message.superseded')}</p>
      )}
      <div className="kr-card-options">
        {options.map(({ value, label }) => {
          const isChosen = answered ? isSaid(label) : chosen.includes(value)
          return (
            <button
              key={value}
              type="button"
              disabled={isOff}
              aria-pressed={multiSelect ? isChosen : undefined}
              data-active={isChosen || undefined}
              onClick={() => choose(value)}
            >
              {isChosen && <Check aria-hidden="true" />}
              {label}
            </button>
          )
        })}
      </div>
      {multiSelect && !answered && (
        <footer>
          <Button
            size="xs"
            variant="primary"
            disabled={isOff || chosen.length === 0}
            onClick={() => act(chosen)}
          >
            {t('aiChat.question.confirm')}
          </Button>
        </footer>
      )}
    </CardFrame>
  )
})
