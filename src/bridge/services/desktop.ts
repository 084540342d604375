/*
 * Lets the page drive its desktop window: read and change its state, hear of changes, and pass on
 * editing keys. Facts about the platform are plain values beside these functions.
 */
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface WindowState {
  maximized: boolean
  fullscreen: boolean
}

/** Larger, smaller, or as it was at first. */
export type ZoomStep = 1 | -1 | 0

/** Undo, redo, cut, copy, paste, select all. */
export type EditingKey = 'z' | 'y' | 'x' | 'c' | 'v' | 'a'

export interface DesktopRequests {
  'window:state': () => WindowState
  'window:minimize': () => void
  'window:toggle-maximize': () => void
  'window:close': () => void
}

export interface DesktopEvents {
  'window:state-changed': WindowState
}

/**
 * Copied when the API is built, and no event renews them, unlike `WindowState`.
 */
export interface DesktopFacts {
  platform: string
  isPackaged: boolean
  /** The system's, where the browser doesn't know it. */
  language?: string
}

/**
 * The parameter `window` hides the browser's global of that name within this function.
 */
export function desktopApi(line: Line, window: DesktopFacts) {
  const { invoker, subscriber } = operationsOver<DesktopRequests, DesktopEvents>(line)
  return {
    platform: window.platform,
    language: window.language,
    isPackaged: window.isPackaged,
    getWindowState: invoker('window:state'),
    minimize: invoker('window:minimize'),
    toggleMaximize: invoker('window:toggle-maximize'),
    close: invoker('window:close'),
    // Goes straight to the line as a notification; the channel is not in `DesktopRequests`, so the
    // compiler doesn't check its name against that map.
    press: (key: EditingKey) => line.notify('window:press', { key }),
    onWindowState: subscriber('window:state-changed'),
  }
}
