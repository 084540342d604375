/*
 * Puts together the page that offers an API document to coding agents and holds what its cards
 * share: the chosen document, the base address, the transport, the ports, the token and one error.
 * Address and ports are kept per document, while the server's status lives in a store outside the
 * page and so outlasts it. The cards change things through callbacks, and actions on the host run
 * through attempt, so their failures end in the same notice. On mounting, the page asks the host
 * whether a server is already running.
 */
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { useKeptForm } from '../../documents/records/use-kept-form'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument } from '../../openapi/document'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Notice } from '../../ui-kit/notice'
import { TextInput } from '../../ui-kit/text-input'
import { DocumentSelect, useDocumentChoice } from '../document-choice'
import { NoDocument } from '../no-document'
import { ToolCard, ToolField, ToolPage } from '../tool-page'
import type { Transport } from './build-dev-mcp-snippets'
import { CheckServer } from './check-server'
import { Editors } from './editors'
import { ManualSetup } from './manual-setup'
import { findMcpServer, startMcpServer, stopMcpServer, useMcpServer } from './mcp-server'
import { TransportCard } from './transport-card'
import './mcp.css'

/** The first address without variables, relative ones too. */
function plainServerUrl({ servers }: OpenApiDocument): string {
  // The document is the user's own text, so servers may be no list and an item may be null or lack
  // a url.
  const urls = Array.isArray(servers) ? servers.map((server) => server?.url) : []
  return urls.find((url) => typeof url === 'string' && url.trim() && !url.includes('{'))?.trim() ?? ''
}

interface McpForm {
  /**
   * Undefined means never typed, which lets the document's address through. An emptied field is ''
   * and stays empty, since ?? does not replace it.
   */
  baseUrl?: string
  port: string
  mockPort: string
}
const untouched: McpForm = { port: '3333', mockPort: '' }

/** Connects coding agents with an API document on the disk. */
export default function McpToolBody() {
  const { t } = useTranslation()
  // Agents read the document from the disk, so only open documents with a path can be chosen.
  const choice = useDocumentChoice(({ closed, path }) => !closed && Boolean(path))
  const specPath = choice.chosen?.path ?? undefined
  const activeId = useDocumentStore((state) => state.activeId)
  // The active document may have no path and so not be a choice; its name then serves as the
  // placeholder.
  const activeName = useDocumentStore(({ documents }) => documents.find(({ id }) => id === activeId)?.name)
  const { value: form, change } = useKeptForm(choice.chosen?.id ?? '', 'mcp', untouched)
  // Writes the whole form, so the fields not named in the edit must be copied along.
  const edit = (edited: Partial<McpForm>) => change({ ...form, ...edited })
  // Until another is typed, it is the document's own.
  const baseUrl = form.baseUrl ?? (choice.read ? plainServerUrl(choice.read.document) : '')
  const [transport, setTransport] = useState<Transport>('stdio')
  const status = useMcpServer()
  // A running server's real port wins over the typed one. The typed one stays in the form and
  // shows again after the stop.
  const port = status.running && status.port ? String(status.port) : form.port
  const [token, setToken] = useState('')
  // Its setter keeps its identity between renders. Editors has it among the dependencies of its
  // loading, so a function made anew on each render would send it to the host again and again.
  const [error, setError] = useState('')

  useEffect(() => {
    let isGone = false
    if (!window.devmcpApi) return
    findMcpServer().then(
      (found) => {
        // Moves to HTTP only when a server is found running. Otherwise the choice made so far
        // stands, and after unmounting nothing is set.
        if (!isGone && found.running && found.port) setTransport('http')
      },
      () => {},
    )
    return () => {
      isGone = true
    }
  }, [])

  /** Does what the host answers, and tells what went wrong. */
  const attempt = useCallback(async (action: () => Promise<void>) => {
    // Takes away the last message first, so the notice speaks of the latest attempt.
    setError('')
    try {
      await action()
    } catch (failure) {
      setError(errorText(failure))
    }
  }, [])
  // TransportCard checks the port before it calls this and keeps the start button disabled without
  // a path, which is what Number and the assertion rely on.
  const startServer = (mockPort?: number) =>
    attempt(() => startMcpServer({ specPath: specPath!, baseUrl, port: Number(port), mockPort }))

  const frame = {
    document: (
      <DocumentSelect
        label={t('mcpDev.document')}
        choice={choice}
        placeholder={activeName ?? t('mcpDev.selectDocument')}
      />
    ),
    eyebrow: t('mcpDev.eyebrow'),
    title: t('mcpDev.title'),
    subtitle: t('mcpDev.subtitle'),
  }
  // A running server keeps the full page even with no document open, or there would be no button
  // to stop it.
  if (!specPath && !activeId && !status.running) {
    return (
      <ToolPage {...frame}>
        <NoDocument />
      </ToolPage>
    )
  }
  return (
    <ToolPage {...frame}>
      {!specPath && window.devmcpApi && (
        <Notice
          variant="warning"
          title={t('mcpDev.saveFirstTitle')}
          action={
            activeId
              ? {
                  label: t('common.save'),
                  primary: true,
                  // Reads the store at the time of the click, so the page need not subscribe to
                  // save.
                  onClick: () => void useDocumentStore.getState().save(activeId),
                }
              : undefined
          }
        >
          {t('mcpDev.saveFirstBody')}
        </Notice>
      )}
      {!window.devmcpApi && <DesktopRequiredNotice feature="devMcp" />}
      {error && (
        <Notice variant="danger" title={t('mcpDev.actionFailed')}>
          {error}
        </Notice>
      )}
      <ToolCard title={t('mcpDev.specSection')}>
        <div className="kr-tool-fields">
          <ToolField label={t('mcpDev.localBaseUrl')}>
            <TextInput
              inputMode="url"
              placeholder="http://localhost:8080"
              value={baseUrl}
              onChange={({ target }) => edit({ baseUrl: target.value })}
            />
          </ToolField>
        </div>
        {/* Another document or address needs another test. */}
        <CheckServer key={`${specPath} ${baseUrl}`} specPath={specPath} baseUrl={baseUrl} />
      </ToolCard>
      <TransportCard
        transport={transport}
        onTransport={setTransport}
        status={status}
        port={port}
        onPort={(typed) => edit({ port: typed })}
        mockPort={form.mockPort}
        onMockPort={(mockPort) => edit({ mockPort })}
        token={token}
        onToken={setToken}
        canStart={specPath !== undefined}
        onStart={startServer}
        onStop={() => attempt(stopMcpServer)}
        onError={setError}
      />
      {window.devmcpApi && specPath && (
        <Editors
          specPath={specPath}
          baseUrl={baseUrl}
          transport={transport}
          status={status}
          attempt={attempt}
          onError={setError}
        />
      )}
      <ManualSetup
        specPath={specPath}
        baseUrl={baseUrl}
        transport={transport}
        status={status}
        port={port}
        token={token}
        onError={setError}
      />
    </ToolPage>
  )
}
