import { useEffect, useEffectEvent, useMemo } from 'react'
import { i18n } from '../../locales/i18n'
import { appToaster } from '../../ui-kit/app-toaster'
import { isOwnWindow } from '../is-desktop'
import { useAppSettingsStore } from '../settings/settings-store'
import { effectiveShortcuts, type ShortcutAction, shortcutActions } from './catalogue'
import { comboFromEvent } from './combo'

/** Returns true to take the key; anything else passes it on to the screen below. */
export type ShortcutHandler = (event: KeyboardEvent) => unknown

interface Entry {
  handler: ShortcutHandler
  ignoreRepeat: boolean
  turn: number
}

/** By action, the newest last. */
const handlers = new Map<string, Entry[]>()
let turns = 0
let recording = false

/** While the user records new keys, no key press does anything else. */
export function setShortcutRecording(on: boolean) {
  recording = on
}

function register(action: string, entry: Entry) {
  handlers.set(
    action,
    [...(handlers.get(action) ?? []), entry].sort((a, b) => a.turn - b.turn),
  )
  return () => {
    handlers.set(
      action,
      handlers.get(action)!.filter((known) => known !== entry),
    )
  }
}

/** Handles an action's keys while the component is shown. The screen that came last is asked first. */
export function useShortcut(
  action: string,
  handler: ShortcutHandler,
  enabled = true,
  { ignoreRepeat = true }: { ignoreRepeat?: boolean } = {},
) {
  const latest = useEffectEvent(handler)
  // Counted while drawing, where a screen comes before what it holds. Effects run the other way round.
  const turn = useMemo(() => ++turns, [action, enabled])
  useEffect(() => {
    if (enabled) return register(action, { handler: (event) => latest(event), ignoreRepeat, turn })
  }, [action, enabled, ignoreRepeat])
}

/** In a terminal Ctrl+W deletes a word, and closes no tab; only the keys that open and close the terminal stay ours. */
const isControlKey = ({ target, ctrlKey, altKey, shiftKey }: KeyboardEvent) =>
  ctrlKey &&
  !altKey &&
  !shiftKey &&
  target instanceof Element &&
  target.closest('[data-control-keys]') !== null

/** Where a page would load anew, whoever tests an API means the request. */
const sendsAgain = (combo: string) => isOwnWindow() && ['f5', 'mod+r'].includes(combo)

/** These save, or open a dialog themselves. All others act on the page, which nobody sees behind a dialog. */
const overDialogs = ['file.open', 'file.openFromUrl', 'file.save', 'view.settings']
const isCovered = () => document.querySelector('[aria-modal="true"][data-state="open"]') !== null

/** Going back, with keys or with the mouse, would change the page that nobody sees behind a dialog. */
export function stayBehindDialog(event: NavigateEvent) {
  if (event.navigationType === 'traverse' && event.cancelable && isCovered()) event.preventDefault()
}

/** Answers whether a screen has taken it. */
export const runAction = (action: string, event: KeyboardEvent): boolean =>
  (handlers.get(action) ?? [])
    .toReversed()
    .some(({ handler, ignoreRepeat }) => !(ignoreRepeat && event.repeat) && handler(event) === true)

export function dispatchShortcut(event: KeyboardEvent) {
  const combo = recording ? null : comboFromEvent(event)
  if (!combo) return
  const shortcuts = effectiveShortcuts(useAppSettingsStore.getState().settings.shortcuts)
  const action =
    shortcutActions.find(({ id }) => shortcuts[id] === combo) ??
    (sendsAgain(combo) ? shortcutActions.find(({ id }) => id === 'request.send') : undefined)
  if (action?.id !== 'view.togglePanel' && isControlKey(event)) return
  if (action && !overDialogs.includes(action.id) && isCovered()) return event.preventDefault()
  if (action && runAction(action.id, event)) {
    event.preventDefault()
    event.stopPropagation()
  } else if (action && !event.repeat) {
    // Whoever writes a message sends it with the same keys. Those of browsers are always prevented in our own window.
    const isSent = () => action.id === 'request.send' && event.defaultPrevented
    setTimeout(() => !isSent() && sayWhatIsMissing(action))
  }
}

/** No key is pressed in vain without a word. */
function sayWhatIsMissing({ id, category, labelKey }: ShortcutAction) {
  const isOfRequest = ['tabs', 'request'].includes(category) || id === 'view.locate'
  appToaster.create({
    id: 'shortcut',
    type: 'info',
    closable: true,
    duration: 4000,
    title: i18n.t(labelKey),
    description: i18n.t(isOfRequest ? 'shortcuts.noRequest' : 'shortcuts.noDocument'),
  })
}
