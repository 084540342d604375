/*
 * Names the task at hand in a small bar with a mode, an icon and a target. The state of the task
 * is first reduced to one key, which picks the texts and the icon from a table. Both buttons call
 * the same onClear; they differ only in wording.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Bug, Lock, Pencil, X } from '../../ui-kit/icons'
import type { WorkingTask } from '../model/chat-session'

/**
 * The first two keys are derived below, while the others are modes of a task. The texts are the
 * last parts of keys under "taskAnchor".
 */
const looks = {
  scenario: { mode: 'modeDebugging', title: 'titleScenario', Icon: Bug },
  held: { mode: 'modeEditing', title: 'titleFocused', Icon: Lock },
  focused: { mode: 'modeEditing', title: 'titleWorking', Icon: Pencil },
  guided: { mode: 'modeDesigning', title: 'titleWorking', Icon: Pencil },
}

/** What the conversation is about, or held to, and the way out of it. */
export function TaskAnchor({ task, onClear }: { task: WorkingTask; onClear: () => void }) {
  const { t } = useTranslation()
  const { target, scenarioDebug, isHeld } = task
  // Being held outranks the type: a held scenario test looks "held" and shows its target, not the
  // scenario's name.
  const look = isHeld ? 'held' : task.type === 'scenario-debug' ? 'scenario' : task.mode
  const { mode, title, Icon } = looks[look]
  return (
    <div className="kr-task-anchor" title={t(`taskAnchor.${title}`, { target })}>
      <Icon aria-hidden="true" />
      {t(`taskAnchor.${mode}`)}
      <code>{(look === 'scenario' && scenarioDebug?.scenarioName) || target}</code>
      {isHeld && (
        <Button size="xs" variant="ghost" title={t('taskAnchor.unlockWholeApiTitle')} onClick={onClear}>
          {t('taskAnchor.workWholeApi')}
        </Button>
      )}
      <IconButton
        icon={<X />}
        label={t(`taskAnchor.${isHeld ? 'unlockEndpointAria' : 'workWholeApi'}`)}
        title={t(`taskAnchor.${isHeld ? 'unlockReturnTitle' : 'workWholeApi'}`)}
        onClick={onClear}
      />
    </div>
  )
}
