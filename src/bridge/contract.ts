import type { Ask } from './invoker'
import type { A2aEvents, A2aRequests } from './services/a2a'
import type { AccountRequests } from './services/account'
import type { AiRequests } from './services/ai'
import type { AppSettingsRequests } from './services/app-settings'
import type { AutoUpdateEvents, AutoUpdateRequests } from './services/auto-update'
import type { ChatSessionsEvents, ChatSessionsRequests } from './services/chat-sessions'
import type { CloudHostingRequests } from './services/cloud-hosting'
import type { CodeScanEvents, CodeScanRequests } from './services/code-scan'
import type { DatabaseRequests } from './services/database'
import type { DesktopEvents, DesktopRequests, EditingKey, ZoomStep } from './services/desktop'
import type { DevMcpRequests } from './services/dev-mcp'
import type { EnvironmentStorageRequests } from './services/environment-storage'
import type { ImportRequests } from './services/import'
import type { MockEvents, MockRequests } from './services/mock'
import type { OAuth2Requests } from './services/oauth2'
import type { ProtocolRequests } from './services/protocol'
import type { QualityEvents, QualityRequests } from './services/quality'
import type { RecordsEvents, RecordsRequests } from './services/records'
import type { ScenarioEvents, ScenarioRequests } from './services/scenario'
import type { SessionEvents, SessionRequests } from './services/session'
import type { ShellEvents, ShellRequests } from './services/shell'
import type { StdioPolicyRequests } from './services/stdio-policy'
import type { TerminalEvents, TerminalRequests } from './services/terminal'
import type { WorkspaceEvents, WorkspaceRequests } from './services/workspace'

/** Every request that the window can make of the host: what it sends and what it is answered. */
export interface Requests
  extends A2aRequests,
    AccountRequests,
    AiRequests,
    AppSettingsRequests,
    AutoUpdateRequests,
    ChatSessionsRequests,
    CloudHostingRequests,
    CodeScanRequests,
    DatabaseRequests,
    DesktopRequests,
    DevMcpRequests,
    EnvironmentStorageRequests,
    ImportRequests,
    MockRequests,
    OAuth2Requests,
    ProtocolRequests,
    QualityRequests,
    RecordsRequests,
    ScenarioRequests,
    SessionRequests,
    ShellRequests,
    StdioPolicyRequests,
    TerminalRequests,
    WorkspaceRequests {}

/** Every event that the host sends, with its one payload. */
export interface Events
  extends A2aEvents,
    AutoUpdateEvents,
    ChatSessionsEvents,
    CodeScanEvents,
    DesktopEvents,
    MockEvents,
    QualityEvents,
    RecordsEvents,
    ScenarioEvents,
    SessionEvents,
    ShellEvents,
    TerminalEvents,
    WorkspaceEvents {}

/** What a window tells the host without waiting for an answer. */
export interface Notices {
  /** The system may have changed the window's state along with its size. */
  'window:resized': undefined
  'window:zoom': { step: ZoomStep }
  'window:toggle-fullscreen': undefined
  /** As if its user pressed the key together with Ctrl: only then the system's clipboard and a field's undo obey. */
  'window:press': { key: EditingKey }
  'chat-sessions:ready': undefined
  'chat-sessions:flushed': { token: string; error?: string }
}

export type RequestChannel = keyof Requests
export type EventChannel = keyof Events
export type Payload<C extends RequestChannel> = Ask<Requests, C>
export type Reply<C extends RequestChannel> = ReturnType<Requests[C]>
export type NoticeChannel = keyof Notices
