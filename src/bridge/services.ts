/*
 * Builds the service objects through which a page talks to the host. All of them share the one
 * Line that is handed in, and a few also get facts or functions of the window. The type Services
 * is derived from the result, and page.d.ts puts it on Window, so a service added to
 * createServices is typed there without a second declaration. The keys are the names the page
 * sees: renaming one breaks whoever reads it from the window.
 */
import type { Line } from './line'
import type { BeforeQuit } from './quit'
import { a2aApi } from './services/a2a'
import { accountApi } from './services/account'
import { aiChatApi, aiModelApi, aiToolApi } from './services/ai'
import { appSettingsApi } from './services/app-settings'
import { autoUpdateApi } from './services/auto-update'
import { chatSessionsApi } from './services/chat-sessions'
import { cloudHostingApi } from './services/cloud-hosting'
import { codeScanApi } from './services/code-scan'
import { databaseApi } from './services/database'
import { type DesktopFacts, desktopApi } from './services/desktop'
import { devmcpApi } from './services/dev-mcp'
import { environmentStorageApi } from './services/environment-storage'
import { importApi } from './services/import'
import { lineApi } from './services/line'
import { mockApi } from './services/mock'
import { oauth2Api } from './services/oauth2'
import { protocolApi } from './services/protocol'
import { qualityApi, runnerApi } from './services/quality'
import { recordsApi } from './services/records'
import { scenarioApi } from './services/scenario'
import { sessionApi } from './services/session'
import { shellApi } from './services/shell'
import { stdioPolicyApi } from './services/stdio-policy'
import { terminalApi } from './services/terminal'
import { workspaceApi } from './services/workspace'

/**
 * What differs from window to window, added to the facts that the desktop service needs.
 * desktopApi and shellApi receive the whole object, while two other services get just one function
 * from it.
 */
export interface WindowFacts extends DesktopFacts {
  seesFilePaths: boolean
  /**
   * Handed to workspaceApi as a bare function, cut off from its object, so an implementation must
   * not rely on "this".
   */
  getPathForFile(file: File | { path?: unknown }): string
  /**
   * Also passed on without its object. The function it returns takes the callback back, as the one
   * from answerQuitRequests does.
   */
  onBeforeQuit(callback: BeforeQuit): () => void
}

/** The service objects that a window offers its page, in the order in which they are published. */
export const createServices = (line: Line, window: WindowFacts) => ({
  mockApi: mockApi(line),
  terminalApi: terminalApi(line),
  desktopApi: desktopApi(line, window),
  workspaceApi: workspaceApi(line, window.getPathForFile),
  protocolApi: protocolApi(line),
  a2aApi: a2aApi(line),
  sessionApi: sessionApi(line),
  stdioPolicyApi: stdioPolicyApi(line),
  cloudHostingApi: cloudHostingApi(line),
  appSettingsApi: appSettingsApi(line),
  environmentStorageApi: environmentStorageApi(line),
  chatSessionsApi: chatSessionsApi(line, window.onBeforeQuit),
  scenarioApi: scenarioApi(line),
  devmcpApi: devmcpApi(line),
  databaseApi: databaseApi(line),
  accountApi: accountApi(line),
  qualityApi: qualityApi(line),
  runnerApi: runnerApi(line),
  aiToolApi: aiToolApi(line),
  aiChatApi: aiChatApi(line),
  importApi: importApi(line),
  codeScanApi: codeScanApi(line),
  autoUpdateApi: autoUpdateApi(line),
  shellApi: shellApi(line, window),
  oauth2Api: oauth2Api(line),
  aiModelApi: aiModelApi(line),
  recordsApi: recordsApi(line),
  lineApi: lineApi(line),
})

/** What the page finds on its window on the desktop; in a browser tab nothing of it exists. */
export type Services = ReturnType<typeof createServices>
