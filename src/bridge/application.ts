/*
 * Declares, as types alone, what can be asked of the application around the page: its window,
 * settings, stored sessions, account, updates, AI calls and imports. ApplicationRequests ties
 * these together: each key is a channel, the parameter of its function is what is sent, and the
 * return type is what comes back. Replies are mostly an Answer, whose fields lie beside `success`,
 * so a caller checks that flag before relying on them. The updater and the AI chat have unions of
 * their own, and a few channels reply with a bare value or nothing.
 */
import type { Answer, Opaque, TextMap } from './answers'

export interface WindowState {
  maximized: boolean
  fullscreen: boolean
}

export interface FileFilter {
  name: string
  /** Without dots. */
  extensions: string[]
}

export type UpdateChannel = 'stable' | 'beta'

export interface UpdateState {
  status: 'unsupported' | 'idle' | 'checking' | 'available' | 'downloading' | 'ready' | 'error'
  currentVersion: string
  /**
   * Optional whatever the status is: the type does not tie it to 'available' or 'ready', so a
   * reader has to check for it.
   */
  version?: string
  /** Plain text. */
  releaseNotes?: string
  /**
   * Present as a whole or not at all; a sender has to supply all five numbers.
   */
  progress?: {
    percent: number
    transferred: number
    total: number
    bytesPerSecond: number
    etaSeconds: number
  }
  settings: { autoCheckEnabled: boolean; autoDownloadEnabled: boolean; channel: UpdateChannel }
  /**
   * Part of a state, unlike the failure in UpdateAnswer, whose `error` is a string. Only that
   * failure has a `success` field, so its presence tells the two apart.
   */
  error?: { code: string; retryable: boolean }
}

/** A command of the updater answers the state that it led to, or a failure. */
export type UpdateAnswer = UpdateState | { success: false; error: string }

export interface AccountSummary {
  user: { displayName: string; email: string; avatarUrl?: string }
  credits: { name: string; remaining: number; allowance: number; resetsAt: string }
  /**
   * Chat and review are counted separately but share one reset time.
   */
  tasks?: {
    name: string
    chat: { remaining: number; allowance: number }
    review: { remaining: number; allowance: number }
    resetsAt: string
  }
}

export interface AiChatRequest {
  /**
   * Chosen by the caller, since 'ai:cancel' names the request by this same id while the answer is
   * still pending.
   */
  requestId: string
  url: string
  headers: TextMap
  /**
   * Already serialized; the headers have to describe it as it stands.
   */
  body: string
  timeoutMs: number
}

/** Any HTTP status is a success: only the page knows what an answer means. */
export type AiChatAnswer =
  | { success: true; status: number; statusText: string; bodyText: string }
  | { success: false; kind: 'aborted' | 'validation' | 'network'; error: string }

export interface ApplicationRequests {
  'system:get-locale': () => string
  'window:state': () => WindowState
  'window:minimize': () => void
  'window:toggle-maximize': () => void
  'window:close': () => void

  'app-settings:read': () => Answer<{ config: Opaque | null }>
  'app-settings:write': (ask: { config: Opaque }) => Answer
  'app-settings:pick-file': (ask: { title: string; filters: FileFilter[] }) => Answer<{ filePath?: string }>

  /** `value` is null only when nothing was ever stored. */
  'environment-storage:read': () => Answer<{ value: string | null }>
  'environment-storage:write': (ask: { value: string }) => Answer

  'chat-sessions:read': () => Answer<{ sessions: Record<string, unknown> }>
  'chat-sessions:write': (ask: { sessions: Record<string, unknown> }) => Answer
  'chat-sessions:read-session': (ask: { id: string }) => Answer<{ session: unknown }>
  'chat-sessions:titles': () => Answer<{ titles: TextMap }>
  'chat-sessions:patch': (ask: { upserts: Record<string, unknown>; removed: string[] }) => Answer

  'account:summary': () => Answer<{ account: AccountSummary }>
  'account:sign-out': () => Answer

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

  'ai-tool:invoke': (ask: { tool: string; args: Opaque }) => Answer<{ result?: unknown }>
  'ai:chat': (ask: AiChatRequest) => AiChatAnswer
  'ai:cancel': (ask: { requestId: string }) => Answer

  'import:convert': (ask: { kind: 'curl' | 'postman'; text: string }) => Answer<{
    document: Opaque
    requestCount: number
    /**
     * Warnings come with a success: the document is there even when the list is not empty.
     */
    warnings: string[]
  }>
  'cloud-hosting:start': (ask: {
    name: string
    text: string
    existing?: string
    /**
     * Either action may succeed without a link, and a link that comes is `unknown`, so its shape
     * must be checked before use. Canceling takes no id, so it cannot say which start it means.
     */
    action: 'publish' | 'unpublish'
  }) => Answer<{ link?: unknown }>
  'cloud-hosting:cancel': () => Answer
  'confedit:validate': (ask: { specContent: string; filePath: string }) => Answer<Opaque>
  'confedit:convert': (ask: { specContent: string }) => Answer<Opaque>
}
