/*
 * Lets the user choose what changes are measured from: the current round, git or a round that has
 * ended. Each control calls loadChanges and keeps no copy of the choice; the workspace that comes
 * in as a prop then sets the selected value and the line of facts. Beginning a new round is the
 * one step that may ask first, because it resets the baseline.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { timeText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { IconButton } from '../../ui-kit/icon-button'
import { Flag, RefreshCw } from '../../ui-kit/icons'
import { Select } from '../../ui-kit/select'
import type { ReviewWorkspace } from '../model/records'
import { loadChanges, useReviewProject } from '../project/review-project'
import { useLiveReview } from '../run/live-review'
import { useFindings } from './use-findings'

/** What the code is compared with. */
export function Comparison({ workspace }: { workspace: ReviewWorkspace }) {
  const { t } = useTranslation()
  const loading = useReviewProject((state) => state.loading)
  const running = useLiveReview((state) => state.running)
  // Either state switches off the select and both buttons, so no other load starts from them while
  // one is under way or a review runs.
  const isOff = loading || running
  const { visible } = useFindings()
  // Set when a new round is wanted while findings are visible; with none the round begins without
  // a question.
  const [isAsking, setAsking] = useState(false)
  // Reached from the dialog and straight from the button, so it closes the dialog in both cases.
  function beginRound() {
    setAsking(false)
    void loadChanges({ scope: 'round', reset: true })
  }
  // An empty roundId lets scope decide what the select shows; otherwise the id of the past round
  // does.
  const { roundId, rounds, scope, source, baseline, baselineAt, changes } = workspace

  // Numbers are given before the order is turned, so they stay with their rounds: ['one', 'two']
  // is listed as Round 2, then Round 1.
  const history = rounds
    .map(({ id, endedAt, count }, index) => ({
      value: id,
      label: `${t('qualityReview.historyRound', { number: index + 1 })} · ${timeText(endedAt, 'moment')}`,
      badge: t('qualityReview.filesCount', { count }),
    }))
    .reverse()
  // With no past round open the first entry is an empty string, which is filtered out before
  // joining and so leaves no stray dot.
  const facts = [
    roundId && t('qualityReview.historyFrozen'),
    source === 'git'
      ? t('qualityReview.baseline', { sha: baseline.slice(0, 8) })
      : t('qualityReview.roundSince', { time: baselineAt ? timeText(baselineAt, 'moment') : '—' }),
    t('qualityReview.filesCount', { count: changes.length }),
  ]
  return (
    <section className="kr-comparison">
      <h2>{t('qualityReview.comparison')}</h2>
      <div>
        <Select
          size="xs"
          fluid
          ariaLabel={t('qualityReview.comparison')}
          disabled={isOff}
          value={roundId || scope}
          options={[
            { value: 'round', label: t('qualityReview.roundScope') },
            { value: 'git', label: t('qualityReview.gitScope') },
            ...history,
          ]}
          onValueChange={(value) =>
            void loadChanges(
              value === 'round' || value === 'git'
                ? { scope: value, roundId: '' }
                : { scope: 'round', roundId: value },
            )
          }
        />
        <IconButton
          icon={<RefreshCw />}
          label={t('qualityReview.refresh')}
          disabled={isOff}
          onClick={() => void loadChanges()}
        />
      </div>
      <small>{facts.filter(Boolean).join(' · ')}</small>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Flag />}
        title={t('qualityReview.newRoundHint')}
        disabled={isOff}
        onClick={() => (visible.length > 0 ? setAsking(true) : beginRound())}
      >
        {t('qualityReview.resetBaseline')}
      </Button>
      <ConfirmActionDialog
        open={isAsking}
        title={t('qualityReview.resetBaseline')}
        description={t('qualityReview.openFindings')}
        confirmLabel={t('qualityReview.resetBaseline')}
        onConfirm={beginRound}
        onClose={() => setAsking(false)}
      />
    </section>
  )
}
