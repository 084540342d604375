import type { ApplicationRequests, UpdateState, WindowState } from './application'
import type { DiskChange, DocumentRequests } from './documents'
import type { ProjectRequests } from './projects'
import type { ProtocolRequests, SessionEvent } from './protocols'
import type { QuestionRequests, ShellQuestion } from './questions'

/** Every request that the window can make of the host: what it sends and what it is answered. */
export interface Requests
  extends DocumentRequests,
    ApplicationRequests,
    ProtocolRequests,
    ProjectRequests,
    QuestionRequests {}

/** Every event that the host sends, with its one payload. */
export interface Events {
  'workspace:document-changed': DiskChange
  'window:state-changed': WindowState
  'auto-update:state-changed': UpdateState
  'session:event': SessionEvent
  'a2a:event': { callId: string; data: unknown }
  'mock:changed': undefined
  'terminal:data': { data: string }
  'terminal:exit': { code?: number; signal?: string | number }
  'scenario:event': { jobId: string; event: unknown }
  'quality:workspace-changed': { root: string }
  'quality:scan-progress': { phase: string; completed: number; total: number | null }
  'quality:verification-progress': unknown
  'code-scan:progress': { phase: string; detail?: string }
  /** A question that the page shows to the user in the application's own look. */
  'shell:ask': ShellQuestion
  /** Asks a window to write what is pending; it answers with "chat-sessions:flushed" and the same token. */
  'chat-sessions:prepare-quit': { token: string }
}

/** What a window tells the host without waiting for an answer. */
export interface Notices {
  /** The system may have changed the window's state along with its size. */
  'window:resized': undefined
  'chat-sessions:ready': undefined
  'chat-sessions:flushed': { token: string; error?: string }
}

export type RequestChannel = keyof Requests
export type EventChannel = keyof Events
export type Payload<C extends RequestChannel> = Parameters<Requests[C]>[0]
export type Reply<C extends RequestChannel> = ReturnType<Requests[C]>
export type NoticeChannel = keyof Notices
