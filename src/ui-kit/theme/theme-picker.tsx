/*
 * Lets the user choose the light theme, the dark one or the system's, each shown as a small
 * drawing. The theme store owns the choice: a click calls `setTheme`, and the new preference comes
 * back from the store to check the right radio button.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Check } from '../icons'
import { type ThemePreference, useThemeStore } from './theme-store'
import './theme-picker.css'

const preferences: ThemePreference[] = ['light', 'dark', 'system']

/**
 * A hidden title stays in the document as the legend, so the group keeps its accessible name.
 */
export function ThemePicker({ hideTitle = false }: { hideTitle?: boolean }) {
  const { t } = useTranslation()
  // Radio buttons with the same name exclude each other. A name per instance keeps two pickers on
  // one page apart.
  const group = useId()
  const { preference, setTheme } = useThemeStore()
  // The two conditions for the previews both hold for "system", so it shows a light and a dark
  // drawing; the other choices show one.
  return (
    <fieldset className="kr-theme-picker">
      <legend className={hideTitle ? 'kr-visually-hidden' : undefined}>{t('settings.theme.label')}</legend>
      {preferences.map((choice) => (
        <label key={choice}>
          <input
            type="radio"
            name={group}
            value={choice}
            checked={choice === preference}
            onChange={() => setTheme(choice)}
          />
          <span className="kr-theme-preview">
            {choice !== 'dark' && <Workbench theme="light" />}
            {choice !== 'light' && <Workbench theme="dark" />}
          </span>
          <span className="kr-theme-name">
            {t(`settings.theme.${choice}`)}
            <Check aria-hidden="true" />
          </span>
        </label>
      ))}
    </fieldset>
  )
}

/** A small drawing: side bar with three lines, workspace with a title bar, two lines and a block. */
function Workbench({ theme }: { theme: 'light' | 'dark' }) {
  // The theme is set on the drawing itself, so its colours can differ from those of the page
  // around it. Without a fixed aspect ratio it stretches to fill its box.
  return (
    <svg aria-hidden="true" data-theme={theme} viewBox="0 0 120 72" preserveAspectRatio="none">
      <rect className="kr-theme-side" width="36" height="72" />
      <rect className="kr-theme-line" x="7" y="12" width="20" height="4" rx="2" />
      <rect className="kr-theme-line" x="7" y="22" width="15" height="4" rx="2" />
      <rect className="kr-theme-line" x="7" y="32" width="18" height="4" rx="2" />
      <rect className="kr-theme-side" x="36" width="84" height="11" />
      <rect className="kr-theme-text" x="46" y="20" width="44" height="4" rx="2" />
      <rect className="kr-theme-line" x="46" y="29" width="60" height="4" rx="2" />
      <rect className="kr-theme-block" x="46" y="40" width="64" height="22" rx="3" />
    </svg>
  )
}
