/*
 * Builds the emulator's colours by reading the application's CSS custom properties off the root
 * element at the moment of the call. The result is a snapshot, so it has to be built again once
 * the theme changes.
 */
import type { ITheme } from '@xterm/xterm'

/** Colour in the terminal: token of the application, and what stands in where it has none. */
const colours: Record<string, [token: string | null, otherwise: string]> = {
  background: ['surface', '#ffffff'],
  foreground: ['text-primary', '#1f1f1f'],
  cursor: ['text-secondary', '#6b6b6b'],
  cursorAccent: ['surface', '#ffffff'],
  selectionBackground: ['surface-selected', '#e9e9e9'],
  black: ['text-primary', '#1f1f1f'],
  red: ['danger', '#bd2c2c'],
  green: ['success', '#237a45'],
  yellow: ['warning', '#9a6700'],
  blue: ['info', '#3867b7'],
  magenta: [null, '#8a4f9e'],
  cyan: [null, '#1f6f78'],
  white: ['surface-subtle', '#f7f7f7'],
  brightBlack: ['text-tertiary', '#969696'],
  brightRed: [null, '#d64545'],
  brightGreen: [null, '#2c8b52'],
  brightYellow: [null, '#b77900'],
  brightBlue: [null, '#4a7dcc'],
  brightMagenta: [null, '#a262b6'],
  brightCyan: [null, '#2c858f'],
  brightWhite: ['surface', '#ffffff'],
} satisfies { [Name in keyof ITheme]: [string | null, string] }

/** The terminal's colours in the theme in force. */
export function terminalTheme(): ITheme {
  const style = getComputedStyle(document.documentElement)
  // A token wins if its property has a value: `red` takes `--color-danger`, and '#bd2c2c' only
  // where that is undefined or blank. Entries with a null token skip the lookup, so `magenta` is
  // '#8a4f9e' in every theme.
  return Object.fromEntries(
    Object.entries(colours).map(([name, [token, otherwise]]) => [
      name,
      (token && style.getPropertyValue(`--color-${token}`).trim()) || otherwise,
    ]),
  )
}
