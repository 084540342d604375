/*
 * Lists the shortcuts by category and lets the user record, remove or reset each one. Clicking a
 * row puts its id into state, which starts an effect that listens for keys through recordShortcut.
 * Keys that can be bound go to the settings and end the recording; refused ones only show a
 * message, and listening goes on. The settings hold just the user's own choices, and what is shown
 * comes from effectiveShortcuts.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { SettingsCard, type SettingsSectionProps } from '../../platform/settings/forms/settings-controls'
import {
  effectiveShortcuts,
  findShortcutConflicts,
  shortcutActions,
  shortcutCategories,
} from '../../platform/shortcuts/catalogue'
import { formatShortcut } from '../../platform/shortcuts/combo'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Keyboard, RotateCcw } from '../../ui-kit/icons'
import { type RefusedKeys, recordShortcut } from './record-shortcut'
import './shortcuts-section.css'

/**
 * Has one text for each reason that RefusedKeys allows, so a new reason needs an entry here.
 */
const refusals = { character: 'shortcuts.refusedCharacter', key: 'shortcuts.refusedKey' } as const

export function ShortcutsSection({ settings, update }: Pick<SettingsSectionProps, 'settings' | 'update'>) {
  const { t } = useTranslation()
  // The id of the action whose keys are awaited, or null. One value for all rows means that two
  // can't record at once.
  const [recorded, setRecorded] = useState<string | null>(null)
  const [refused, setRefused] = useState<RefusedKeys>()
  const own = settings.shortcuts
  const shortcuts = effectiveShortcuts(own)
  // Expects an id from the catalogue; another one would throw here.
  const labelOf = (id: string) => t(shortcutActions.find((action) => action.id === id)!.labelKey)

  // An effect event, so it sees the current settings although the effect restarts only when the
  // recorded action changes.
  const finish = useEffectEvent((combo: string | null) => {
    // Null means that the user gave up and nothing is saved. An empty text is saved, since it
    // stands for "no keys".
    if (recorded && combo !== null) update({ shortcuts: { ...own, [recorded]: combo } })
    setRecorded(null)
  })
  useEffect(() => {
    // Otherwise a refusal from the previous row would appear beside the next one.
    setRefused(undefined)
    // The function returned ends the recording, so React stops listening when another row is
    // chosen, the recording ends or the section goes away.
    if (recorded) return recordShortcut((combo) => finish(combo), setRefused)
  }, [recorded])

  return (
    <>
      <div className="kr-shortcuts-heading">
        <h3 className="kr-settings-label">{t('shortcuts.title')}</h3>
        <Button
          variant="ghost"
          size="xs"
          leadingIcon={<RotateCcw />}
          disabled={Object.keys(own).length === 0}
          onClick={() => update({ shortcuts: {} })}
        >
          {t('shortcuts.resetAll')}
        </Button>
      </div>
      <SettingsCard>
        {shortcutCategories.map((category) => (
          <section key={category} className="kr-shortcuts">
            <h4>{t(`shortcuts.categories.${category}`)}</h4>
            {shortcutActions
              .filter((action) => action.category === category)
              .map(({ id, labelKey }) => {
                const combo = shortcuts[id]!
                const conflicts = findShortcutConflicts(shortcuts, combo, id)
                // What would remain of the user's choices without this one. A choice of "no keys"
                // is an empty text and not undefined, so it can still be reset.
                const { [id]: removed, ...others } = own
                const keys =
                  recorded === id ? t('shortcuts.recording') : formatShortcut(combo) || t('shortcuts.unbound')
                // A second click on the row ends its recording, and so does losing the focus.
                // Conflicts are hidden while recording, as they concern the old keys.
                return (
                  <div key={id}>
                    <span>{t(labelKey)}</span>
                    {recorded === id && refused && (
                      <span role="alert" className="kr-shortcut-conflict">
                        {t(refusals[refused.reason], { keys: formatShortcut(refused.combo) })}
                      </span>
                    )}
                    {recorded !== id && conflicts.length > 0 && (
                      <span className="kr-shortcut-conflict">
                        {t('shortcuts.conflict', { actions: conflicts.map(labelOf).join(', ') })}
                      </span>
                    )}
                    <Button
                      size="xs"
                      leadingIcon={<Keyboard />}
                      aria-label={t(labelKey)}
                      aria-description={keys}
                      aria-pressed={recorded === id}
                      data-unbound={!combo || undefined}
                      onClick={() => setRecorded(recorded === id ? null : id)}
                      onBlur={() => setRecorded(null)}
                    >
                      <bdi>{keys}</bdi>
                    </Button>
                    <IconButton
                      icon={<RotateCcw />}
                      label={t('shortcuts.resetOne')}
                      disabled={removed === undefined}
                      onClick={() => update({ shortcuts: others })}
                    />
                  </div>
                )
              })}
          </section>
        ))}
      </SettingsCard>
      <p className="kr-settings-description kr-shortcuts-hint">{t('shortcuts.hint')}</p>
    </>
  )
}
