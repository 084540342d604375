/*
 * Lets a model see how the application looks and switch it between light and dark. Reading
 * combines the theme store with the colors that the page has computed at that moment. Switching
 * goes through themeOf in check, describe and run alike, so the question and the action name the
 * same theme. The result carries an undo that puts the earlier preference back.
 */
import type { JsonObject } from '../../base/record'
import { useThemeStore } from '../../ui-kit/theme/theme-store'
import {
  type AssistantTool,
  changedSince,
  emptyToolParameters,
  parametersOf,
  toolText,
  trimmedArgument,
} from './assistant-tool'

/**
 * The type, the schema for the model, the lookup and the error text all draw on this list.
 */
const toolThemes = ['light', 'dark'] as const
type ToolTheme = (typeof toolThemes)[number]

/**
 * The keys are the names that a model reads, the values are the endings of CSS variables. So
 * border is read from --color-border-default.
 */
const colorTokens = {
  accent: 'accent',
  success: 'success',
  warning: 'warning',
  danger: 'danger',
  info: 'info',
  surface: 'surface',
  surfaceSubtle: 'surface-subtle',
  textPrimary: 'text-primary',
  textSecondary: 'text-secondary',
  border: 'border-default',
}

/**
 * The values come from the root element as computed, so they follow the theme in force. A variable
 * that is not defined gives an empty text.
 */
function palette(): Record<string, string> {
  const style = getComputedStyle(document.documentElement)
  const colors = Object.entries(colorTokens).map(([name, token]) => [
    name,
    style.getPropertyValue(`--color-${token}`).trim(),
  ])
  return Object.fromEntries(colors)
}

/**
 * Case and outer spaces don't matter: " DARK " becomes "dark". A missing or empty argument and an
 * unknown name throw different errors, and the second one lists what is available.
 */
function themeOf({ theme: given }: JsonObject): ToolTheme {
  const wanted = trimmedArgument(given)?.toLowerCase()
  if (!wanted) throw new Error('Argument "theme" is required: "light" or "dark".')
  const theme = toolThemes.find((name) => name === wanted)
  if (theme) return theme
  throw new Error(`Unknown theme "${given}". Available themes: ${toolThemes.join(', ')}.`)
}

export const themeTools: AssistantTool[] = [
  {
    id: 'theme.get',
    risk: 'read',
    argsHint: '{}',
    parameters: emptyToolParameters,
    description:
      'Reads the current color theme of the user interface, the available themes and the live semantic palette: accent, success, warning, danger, info, surface and text colors. For any question about how the application looks, and before you switch the theme.',
    run() {
      const { currentTheme: theme, allTheme: available } = useThemeStore.getState()
      const output = { current: theme, available, palette: palette() }
      return { ok: true, label: toolText('theme.readCurrent', { theme }), output }
    },
  },
  {
    id: 'theme.set',
    risk: 'write',
    argsHint: '{ theme: "light"|"dark" }',
    parameters: parametersOf(
      { theme: { type: 'string', enum: toolThemes, description: 'The theme to switch to.' } },
      'theme',
    ),
    description:
      'Switches the whole application between light and dark at once and keeps the choice. For any wish about its appearance that has nothing to do with the API, such as "too bright", "too dark", dark or night mode: that is a setting of the application, so handle it with this tool and do not ask for an API need.',
    check: themeOf,
    describe: (args) => ({
      title: toolText('theme.changeTitle'),
      detail: toolText('theme.switchTo', { theme: themeOf(args) }),
    }),
    run(args) {
      const theme = themeOf(args)
      // The preference has to be taken before setTheme replaces it. Undo restores this one and not
      // the current theme, so it is the user's choice that comes back.
      const { preference, setTheme } = useThemeStore.getState()
      setTheme(theme)
      return {
        ok: true,
        label: toolText('theme.setTo', { theme }),
        output: { applied: true, current: theme },
        undo() {
          // The store is read anew here, as the state taken above is that of before the switch. If
          // another theme has been chosen since, undo throws and leaves that choice alone.
          if (useThemeStore.getState().preference !== theme) throw changedSince()
          setTheme(preference)
        },
      }
    },
  },
]
