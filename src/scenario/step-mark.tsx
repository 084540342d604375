/*
 * Draws the icon for a status and names it for screen readers in the user's language.
 */
import { useTranslation } from 'react-i18next'
import { Ban, Check, CircleHelp, CircleMinus, Dot, TriangleAlert, X } from '../ui-kit/icons'
import { Spinner } from '../ui-kit/spinner'
import './step-mark.css'

const icons = {
  running: Spinner,
  passed: Check,
  failed: X,
  error: TriangleAlert,
  refused: Ban,
  unchecked: CircleHelp,
  skipped: CircleMinus,
  cancelled: CircleMinus,
  pending: Dot,
}

/** How a step or a run stands. */
export function StepMark({ status }: { status: string }) {
  const { t } = useTranslation()
  // An unknown status counts as pending in icon, attribute and label alike. Object.hasOwn keeps
  // inherited names such as "toString" from passing as a status.
  const known = Object.hasOwn(icons, status) ? (status as keyof typeof icons) : 'pending'
  const Icon = icons[known]
  return (
    <span
      className="kr-step-mark"
      data-status={known}
      role="img"
      aria-label={t(`aiChat.cards.scenario.status.${known}`)}
    >
      <Icon />
    </span>
  )
}
