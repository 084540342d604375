import type { Opaque } from './answers'
import type { AiChatRequest, FileFilter, UpdateChannel } from './application'
import type { Payload, Requests } from './contract'
import { operationsOver } from './invoker'
import type { Line } from './line'
import type { MockOptions, ProtocolSendOptions, SessionOpenOptions } from './protocols'
import type { BeforeQuit } from './quit'

export interface WindowFacts {
  platform: string
  isPackaged: boolean
  getPathForFile(file: File | { path?: unknown }): string
  onBeforeQuit(callback: BeforeQuit): () => void
}

const withSession = (sessionId: string, options?: Opaque) => ({ sessionId, ...options })

const one =
  <Name extends string>(name: Name) =>
  <Value>(value: Value) =>
    ({ [name]: value }) as Record<Name, Value>
const same = <Value>(value: Value) => value

/** The service objects that a window offers its page, in the order in which they are published. */
export function createServices(line: Line, window: WindowFacts) {
  const { invoker, subscriber } = operationsOver(line)
  const id = one('id')<string>

  return {
    mockApi: {
      start: invoker('mock:start', (spec: unknown, options?: MockOptions) => ({ spec, ...options })),
      list: invoker('mock:list'),
      stop: invoker('mock:stop', (mockId?: string) => ({ mockId })),
      requests: invoker('mock:requests', (mockId: string, options?: { limit?: number; clear?: boolean }) => ({
        mockId,
        ...options,
      })),
      onChanged: subscriber('mock:changed'),
    },
    terminalApi: {
      start: invoker('terminal:start', same<{ cwd?: string }>),
      write: invoker('terminal:write', one('data')<string>),
      resize: invoker('terminal:resize', (cols: number, rows: number) => ({ cols, rows })),
      restart: invoker('terminal:restart', same<{ cwd?: string }>),
      interrupt: invoker('terminal:interrupt'),
      onData: subscriber('terminal:data'),
      onExit: subscriber('terminal:exit'),
    },
    confeditApi: {
      validateOpenAPISpec: invoker('confedit:validate', (specContent: string, filePath: string) => ({
        specContent,
        filePath,
      })),
      convertOpenAPISpec: invoker('confedit:convert', one('specContent')<string>),
    },
    desktopApi: {
      platform: window.platform,
      isPackaged: window.isPackaged,
      getLocale: invoker('system:get-locale'),
      getWindowState: invoker('window:state'),
      minimize: invoker('window:minimize'),
      toggleMaximize: invoker('window:toggle-maximize'),
      close: invoker('window:close'),
      onWindowState: subscriber('window:state-changed'),
    },
    workspaceApi: {
      listDocuments: invoker('workspace:list-documents', () => ({ lazy: true })),
      loadDocument: invoker('workspace:load-document', id),
      createDocument: invoker('workspace:create-document', same<{ title?: string; id?: string }>),
      openDocuments: invoker('workspace:open-documents'),
      openPaths: invoker('workspace:open-paths', (paths: string | string[]) => ({
        paths: Array.isArray(paths) ? paths : [paths],
      })),
      importDocument: invoker('workspace:import-document', same<Payload<'workspace:import-document'>>),
      saveDocument: invoker('workspace:save-document', same<Payload<'workspace:save-document'>>),
      removeDocument: invoker('workspace:remove-document', id),
      updateBaseline: invoker('workspace:update-baseline', same<Payload<'workspace:update-baseline'>>),
      selectDocument: invoker('workspace:select-document', id),
      getPathForFile: window.getPathForFile,
      onDocumentChanged: subscriber('workspace:document-changed'),
      getFilePath: invoker('workspace:get-file-path'),
      revealFile: invoker('workspace:reveal-file'),
      getWorkspaceSpec: invoker('workspace:get-workspace-spec'),
      locateDocument: invoker('workspace:locate-document', id),
      revealDocument: invoker('workspace:reveal-document', id),
      getStorageInfo: invoker('workspace:get-storage-info'),
    },
    protocolApi: {
      send: invoker('protocol:send', same<ProtocolSendOptions>),
      // Stores hold functions and proxies beside the data; only the data travels.
      discover: invoker(
        'protocol:discover',
        (options: Opaque) => JSON.parse(JSON.stringify(options)) as Opaque,
      ),
      selectProto: invoker('protocol:select-proto', (directory: boolean, title: string) => ({
        directory,
        title,
      })),
      prepare: invoker('protocol:prepare', (spec: unknown, target: unknown) => ({ spec, target })),
      writeback: invoker(
        'protocol:writeback',
        (spec: unknown, prepared: unknown, result: unknown, writeOptions?: Opaque) => ({
          spec,
          prepared,
          result,
          ...writeOptions,
        }),
      ),
      probeStreaming: invoker('protocol:probe-streaming', (url: string, options?: Opaque) => ({
        url,
        ...options,
      })),
      stats: invoker('protocol:stats'),
    },
    a2aApi: {
      send: invoker('a2a:send', same<Payload<'a2a:send'>>),
      cancel: invoker('a2a:cancel', one('callId')<string>),
      onEvent: subscriber('a2a:event'),
    },
    sessionApi: {
      open: invoker('session:open', same<SessionOpenOptions>),
      send: invoker('session:send', (sessionId: string, message: unknown) => ({ sessionId, message })),
      getState: invoker('session:get-state', one('sessionId')<string>),
      finish: invoker('session:finish', one('sessionId')<string>),
      close: invoker('session:close', withSession),
      onEvent: subscriber('session:event'),
    },
    mcpSessionApi: {
      listTools: invoker('session:mcp:list-tools', withSession),
      listPrompts: invoker('session:mcp:list-prompts', withSession),
      listResources: invoker('session:mcp:list-resources', withSession),
      ping: invoker('session:mcp:ping', withSession),
      callTool: invoker(
        'session:mcp:call-tool',
        (sessionId: string, name: string, args?: unknown, options?: Opaque) => ({
          sessionId,
          name,
          args,
          ...options,
        }),
      ),
      getPrompt: invoker(
        'session:mcp:get-prompt',
        (sessionId: string, name: string, args?: unknown, options?: Opaque) => ({
          sessionId,
          name,
          args,
          ...options,
        }),
      ),
      readResource: invoker(
        'session:mcp:read-resource',
        (sessionId: string, uri: string, options?: Opaque) => ({
          sessionId,
          uri,
          ...options,
        }),
      ),
      request: invoker(
        'session:mcp:request',
        (sessionId: string, method: string, params?: unknown, options?: Opaque) => ({
          sessionId,
          method,
          params,
          ...options,
        }),
      ),
      notify: invoker('session:mcp:notify', (sessionId: string, method: string, params?: unknown) => ({
        sessionId,
        method,
        params,
      })),
    },
    stdioPolicyApi: { get: invoker('mcp:stdio-policy') },
    cloudHostingApi: {
      start: invoker('cloud-hosting:start', same<Payload<'cloud-hosting:start'>>),
      cancel: invoker('cloud-hosting:cancel'),
    },
    appSettingsApi: {
      read: invoker('app-settings:read'),
      write: invoker('app-settings:write', one('config')<Opaque>),
      pickFile: invoker('app-settings:pick-file', same<{ title: string; filters: FileFilter[] }>),
    },
    environmentStorageApi: {
      read: invoker('environment-storage:read'),
      write: invoker('environment-storage:write', one('value')<string>),
    },
    chatSessionsApi: {
      read: invoker('chat-sessions:read'),
      write: invoker('chat-sessions:write', one('sessions')<Record<string, unknown>>),
      readSession: invoker('chat-sessions:read-session', id),
      titles: invoker('chat-sessions:titles'),
      patch: invoker('chat-sessions:patch', same<Payload<'chat-sessions:patch'>>),
      onBeforeQuit: window.onBeforeQuit,
    },
    scenarioApi: {
      run: invoker('scenario:run', same<Payload<'scenario:run'>>),
      cancel: invoker('scenario:cancel', (jobId?: string) => ({ jobId })),
      onEvent: subscriber('scenario:event'),
    },
    devmcpApi: {
      targets: invoker('devmcp:targets', same<{ specPath: string }>),
      set: invoker('devmcp:set', same<Opaque>),
      remove: invoker('devmcp:remove', same<{ target: string; specPath: string }>),
      snippets: invoker('devmcp:snippets', same<Opaque>),
      check: invoker('devmcp:check', same<{ specPath: string; baseUrl?: string }>),
      httpStart: invoker('devmcp:http-start', same<Payload<'devmcp:http-start'>>),
      httpStop: invoker('devmcp:http-stop'),
      httpStatus: invoker('devmcp:http-status'),
    },
    databaseApi: {
      drivers: invoker('database:drivers'),
      testConnection: invoker('database:test', one('profile')<Opaque>),
      listProfiles: invoker('database:profiles:list'),
      saveProfile: invoker('database:profiles:save', one('profile')<Opaque>),
      deleteProfile: invoker('database:profiles:delete', id),
      listTables: invoker('database:tables:list', one('profileId')<string>),
      tableColumns: invoker('database:tables:columns', (profileId: string, table: string) => ({
        profileId,
        table,
      })),
      listForeignKeys: invoker('database:tables:foreign-keys', one('profileId')<string>),
      tableSample: invoker('database:tables:sample', (profileId: string, table: string, limit?: number) => ({
        profileId,
        table,
        limit,
      })),
      query: invoker('database:query', (profileId: string, sql: string) => ({ profileId, sql })),
    },
    accountApi: { summary: invoker('account:summary'), signOut: invoker('account:sign-out') },
    qualityApi: {
      choose: invoker('quality:choose', (recentPath?: string) => ({ recentPath })),
      scan: invoker('quality:scan'),
      reviewWorkspace: invoker('quality:review-workspace', same<Payload<'quality:review-workspace'>>),
      writeTests: invoker('quality:write-tests', one('drafts')<unknown[]>),
      revealFile: invoker('quality:reveal-file', one('relativePath')<string>),
      cancelVerification: invoker('quality:cancel-verification'),
      applyRemediation: invoker('quality:apply-remediation', one('patch')<unknown>),
      revertRemediation: invoker('quality:revert-remediation', one('patch')<unknown>),
      onWorkspaceChanged: subscriber('quality:workspace-changed'),
      onScanProgress: subscriber('quality:scan-progress'),
    },
    runnerApi: {
      runChecks: invoker('quality:run-checks', one('checks')<string[]>),
      runCheck: invoker('quality:run-check', one('check')<string>),
      onVerificationProgress: subscriber('quality:verification-progress'),
    },
    aiToolApi: { invoke: invoker('ai-tool:invoke', (tool: string, args: Opaque) => ({ tool, args })) },
    aiChatApi: {
      request: invoker('ai:chat', same<AiChatRequest>),
      cancel: invoker('ai:cancel', one('requestId')<string>),
    },
    importApi: {
      convert: invoker('import:convert', (kind: 'curl' | 'postman', text: string) => ({ kind, text })),
    },
    codeScanApi: {
      selectFolder: invoker('code-scan:select-folder'),
      run: invoker('code-scan:run', (root: string, frameworks?: string[], ai?: Opaque) => ({
        root,
        frameworks,
        ...(ai && { ai }),
      })),
      runReview: invoker(
        'code-scan:run',
        (root: string, ai?: Opaque, frameworks?: string[], reviewRoutes?: string[]) => ({
          root,
          review: true,
          ...(reviewRoutes && { reviewRoutes }),
          ...(frameworks && { frameworks }),
          ...(ai && { ai }),
        }),
      ),
      proposeGap: invoker('code-scan:propose-gap', (review: unknown, ai: unknown) => ({ review, ai })),
      applyGap: invoker('code-scan:apply-gap', (operations: unknown, review: unknown, decision: unknown) => ({
        operations,
        review,
        decision,
      })),
      finalizeReview: invoker('code-scan:finalize-review', one('project')<unknown>),
      validateDocument: invoker('code-scan:validate-document', one('document')<unknown>),
      readSidecar: invoker('code-scan:read-sidecar', one('root')<string>),
      writeSidecar: invoker('code-scan:write-sidecar', (root: string, sidecar: unknown) => ({
        root,
        sidecar,
      })),
      cancel: invoker('code-scan:cancel'),
      merge: invoker(
        'code-scan:merge',
        (current: unknown, scanned: unknown, previousSidecar: unknown, sidecar: unknown) => ({
          current,
          scanned,
          previousSidecar,
          sidecar,
        }),
      ),
      onProgress: subscriber('code-scan:progress'),
    },
    autoUpdateApi: {
      getState: invoker('auto-update:get-state'),
      checkNow: invoker('auto-update:check-now'),
      download: invoker('auto-update:download'),
      cancel: invoker('auto-update:cancel'),
      install: invoker('auto-update:install'),
      setAutoDownload: invoker('auto-update:set-auto-download', one('enabled')<boolean>),
      setAutoCheck: invoker('auto-update:set-auto-check', one('enabled')<boolean>),
      setChannel: invoker('auto-update:set-channel', one('channel')<UpdateChannel>),
      skipVersion: invoker('auto-update:skip-version', one('version')<string>),
      openDownloadPage: invoker('auto-update:open-download-page'),
      onStateChanged: subscriber('auto-update:state-changed'),
    },
    /** Questions of the host that the page shows: file choosers and confirmations. */
    shellApi: {
      onAsk: subscriber('shell:ask'),
      answer: invoker('shell:answer', (questionId: string, paths: string[] | null) => ({
        id: questionId,
        paths,
      })),
      listFolder: invoker('shell:list-folder', (path?: string) => ({ path })),
      createFolder: invoker('shell:create-folder', (parent: string, name: string) => ({ parent, name })),
    },
  }
}

/** Signing in waits for a person in another window, so nothing here times out; the page ends it with `cancel`. */
export function createOAuth2(line: Line) {
  const send = <C extends keyof Requests>(channel: C, payload?: unknown) =>
    line.request(channel, payload) as Promise<ReturnType<Requests[C]>>
  return {
    authorize: (config: Opaque) => send('oauth2:authorize', config),
    refresh: (config: Opaque, refreshToken: string) => send('oauth2:refresh', { config, refreshToken }),
    cancel: () => send('oauth2:cancel'),
  }
}

/** What the page finds on its window on the desktop; in a browser tab nothing of it exists. */
export type Services = ReturnType<typeof createServices> & { oauth2Api: ReturnType<typeof createOAuth2> }
