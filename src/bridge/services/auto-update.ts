/*
 * Gives the page the commands of the updater and word of each change of its state. Most commands
 * answer with a whole UpdateState, the same shape that the event carries, so a page can replace
 * what it shows with whichever arrives. Commands that take a value get it bare, and field puts it
 * under the name that the host expects.
 */
import type { Answer } from '../answers'
import { field, operationsOver } from '../invoker'
import type { Line } from '../line'

export type UpdateChannel = 'stable' | 'beta'

/**
 * A whole state and not a change to the last one. Only status, currentVersion and settings are
 * certain; the type does not tie progress to 'downloading' or error to 'error', so check the field
 * itself.
 */
export interface UpdateState {
  status: 'unsupported' | 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'error'
  currentVersion: string
  version?: string
  /** Plain text. */
  releaseNotes?: string
  progress?: {
    percent: number
    transferred: number
    total: number
    bytesPerSecond: number
    etaSeconds: number
  }
  settings: { autoCheckEnabled: boolean; autoDownloadEnabled: boolean; channel: UpdateChannel }
  error?: { code: string; retryable: boolean }
  /** Nobody would start the program again after it has ended: its user has to, where it runs. */
  staysDown?: boolean
}

/** A command of the updater answers the state that it led to, or a failure. */
export type UpdateAnswer = UpdateState | { success: false; error: string }

/**
 * Only the failure in UpdateAnswer has a success field; a state has none. Tell them apart with
 * "'success' in answer", since a test for success being true would never hold.
 */
export interface AutoUpdateRequests {
  'auto-update:get-state': () => UpdateState
  'auto-update:check-now': () => UpdateAnswer
  'auto-update:download': () => UpdateAnswer
  'auto-update:cancel': () => UpdateAnswer
  'auto-update:install': () => UpdateAnswer
  'auto-update:set-auto-download': (ask: { enabled: boolean }) => UpdateAnswer
  'auto-update:set-auto-check': (ask: { enabled: boolean }) => UpdateAnswer
  'auto-update:set-channel': (ask: { channel: UpdateChannel }) => UpdateAnswer
  'auto-update:skip-version': (ask: { version: string }) => UpdateAnswer
  'auto-update:open-download-page': () => Answer
}

export interface AutoUpdateEvents {
  'auto-update:state-changed': UpdateState
}

export function autoUpdateApi(line: Line) {
  // No command is marked as long-running here, not even the download; its progress has a place in
  // UpdateState.
  const { invoker, subscriber } = operationsOver<AutoUpdateRequests, AutoUpdateEvents>(line)
  return {
    getState: invoker('auto-update:get-state'),
    checkNow: invoker('auto-update:check-now'),
    download: invoker('auto-update:download'),
    cancel: invoker('auto-update:cancel'),
    install: invoker('auto-update:install'),
    setAutoDownload: invoker('auto-update:set-auto-download', field('enabled')<boolean>),
    setAutoCheck: invoker('auto-update:set-auto-check', field('enabled')<boolean>),
    setChannel: invoker('auto-update:set-channel', field('channel')<UpdateChannel>),
    skipVersion: invoker('auto-update:skip-version', field('version')<string>),
    openDownloadPage: invoker('auto-update:open-download-page'),
    onStateChanged: subscriber('auto-update:state-changed'),
  }
}
