/*
 * Shows what an MCP server offers next to the JSON-RPC text that is sent to it. The session's
 * store supplies both the discovery result and the request body. A click on a listed capability
 * goes to chooseCapability with that store, and the undo keys go to takeChoiceBack. With the stdio
 * transport the discover button and the list are left out, and the request editor stands alone.
 * Which kind is shown and which entry is pressed is state of the list itself, so it is lost when
 * the list unmounts.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { plainMarkdown } from '../../base/plain-markdown'
import { LazyCodeEditor } from '../../editor/lazy-code-editor'
import { said } from '../../locales/said'
import type { DiscoveryResult, McpCapability } from '../../request/model/discovery-result'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { RefreshCw, Search, Send } from '../../ui-kit/icons'
import { isUndoKey } from '../../ui-kit/is-undo-key'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { Splitter, SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { chooseCapability, takeChoiceBack } from './choose-capability'

/**
 * The order matters twice: it is the order of the segments, and the order in which CapabilityList
 * looks for a kind to fall back to.
 */
const kinds = [
  { kind: 'tool', labelKey: 'debug.mcp.capTools', noneKey: 'debug.mcp.noTools' },
  { kind: 'resource', labelKey: 'debug.mcp.capResources', noneKey: 'debug.mcp.noResources' },
  { kind: 'prompt', labelKey: 'debug.mcp.capPrompts', noneKey: 'debug.mcp.noPrompts' },
] as const

type Kind = McpCapability['kind']

/** What an MCP server offers beside the request that uses it. */
export function McpCapabilities({ session }: { session: DebugSession }) {
  const { t } = useTranslation()
  const { store, discover, sendMessage } = session
  // The selector builds a new object on each call, so a plain comparison would see a change every
  // time. useShallow compares field by field, and a store change renders this anew only if one of
  // these values differs.
  const { discovery, discoveryLoading, connected, sending, running, body, isLocal } = useDebugSessionStore(
    store,
    useShallow((state) => ({
      discovery: state.discovery,
      discoveryLoading: state.discoveryLoading,
      connected: state.connected,
      sending: state.sending,
      running: state.running,
      body: state.body,
      isLocal: state.protocolConfig.transport === 'stdio',
    })),
  )

  // One element for two layouts: it fills the whole space for stdio and sits in the right-hand
  // panel otherwise. It is locked while running is set, but not by a connection alone.
  const request = (
    <div className="kr-discovery-request">
      <h3>{t('debug.mcp.jsonRpcRequest')}</h3>
      <LazyCodeEditor
        mode="json"
        value={body}
        onChange={store.getState().setBody}
        readOnly={running}
        ariaLabel={t('debug.mcp.jsonRpcRequest')}
        height="100%"
      />
    </div>
  )
  // Sending needs a connection and waits for the message under way. Discovery asks for no
  // connection here, so the list can be filled before one exists.
  return (
    <>
      <div className="kr-discovery-actions">
        {!isLocal && (
          <Button
            leadingIcon={discovery ? <RefreshCw /> : <Search />}
            loading={discoveryLoading}
            onClick={() => discover()}
          >
            {t(discovery ? 'debug.mcp.refreshCap' : 'debug.mcp.discoverCap')}
          </Button>
        )}
        {discovery && <ServerSummary found={discovery} />}
        <Button
          variant="primary"
          leadingIcon={<Send />}
          disabled={!connected || sending}
          onClick={sendMessage}
        >
          {t('debug.mcp.sendRequest')}
        </Button>
      </div>
      {isLocal ? (
        request
      ) : (
        <Splitter
          panels={[
            { id: 'capabilities', minSize: 20, maxSize: 70 },
            { id: 'request', minSize: 30, maxSize: 82 },
          ]}
          defaultSizes={[40, 60]}
          storageKey="korrindal.debug.mcp-capabilities-split"
        >
          <SplitterPanel id="capabilities">
            {discovery ? (
              <CapabilityList
                capabilities={discovery.capabilities ?? []}
                disabled={sending}
                onChoose={(capability) => chooseCapability(store, capability)}
                onUndo={() => takeChoiceBack(store)}
              />
            ) : (
              <EmptyState
                size="compact"
                title={t('debug.mcp.emptyTitle')}
                description={t('debug.mcp.emptyHint')}
              />
            )}
          </SplitterPanel>
          <SplitterHandle id="capabilities:request" label={t('debug.mcp.resizePanes')} />
          <SplitterPanel id="request">{request}</SplitterPanel>
        </Splitter>
      )}
    </>
  )
}

function ServerSummary({ found }: { found: DiscoveryResult }) {
  const { t } = useTranslation()
  // A result may come without capabilities or warnings: the defaults turn that into a count of 0
  // and no warning line.
  const { capabilities = [], serverInfo, protocolVersion, warnings = [] } = found
  const count = capabilities.length
  // A server called "demo" with version "2" gives "demo 2", and without a version just "demo". If
  // it has no name, the fallback text stands alone, even when a version is known.
  const facts = [
    serverInfo?.name
      ? [serverInfo.name, serverInfo.version].filter(Boolean).join(' ')
      : t('debug.mcp.serverFallback'),
    protocolVersion && t('debug.mcp.protocolVersion', { version: protocolVersion }),
    t('debug.mcp.capability', { count }),
  ]
  // The filter drops an absent protocol version, so that no empty part is left between two dots.
  const text = facts.filter(Boolean).join(' · ')
  // Without warnings the join gives an empty string, which is falsy and keeps the second paragraph
  // from being rendered.
  const problems = warnings.map((warning) => said(warning)).join(' · ')
  return (
    <div role="status" className="kr-discovery-server">
      <p title={text}>{text}</p>
      {problems && (
        <p title={problems} data-tone="warning">
          {problems}
        </p>
      )}
    </div>
  )
}

interface CapabilityListProps {
  capabilities: readonly McpCapability[]
  /**
   * Shuts the entries only; the kinds can still be switched to read what else there is.
   */
  disabled: boolean
  onChoose: (capability: McpCapability) => void
  /** False where there is nothing to take back. */
  onUndo: () => boolean
}

function CapabilityList({ capabilities, disabled, onChoose, onUndo }: CapabilityListProps) {
  const { t } = useTranslation()
  // This is the kind the user asked for, not always the one on screen. It is kept when the list
  // falls back to another kind, so it shows again once a later discovery fills it.
  const [chosenKind, setKind] = useState<Kind>('tool')
  // Holds the object itself and is compared by identity: once the list holds other objects, no
  // entry counts as pressed.
  const [selected, setSelected] = useState<McpCapability>()
  const ofKind = (kind: Kind) => capabilities.filter((capability) => capability.kind === kind)
  // A server without tools shows what it has.
  const filled = kinds.find(({ kind }) => ofKind(kind).length > 0)?.kind
  // With 0 tools, 3 resources and 2 prompts, the initial "tool" is empty, filled is "resource",
  // and the 3 resources are shown. If all kinds are empty, filled is undefined and the chosen kind
  // stays, so that its "none" text can appear.
  const shownKind = ofKind(chosenKind).length > 0 ? chosenKind : (filled ?? chosenKind)
  const shown = ofKind(shownKind)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the usual keys give back what a choice has replaced
    <div
      className="kr-discovery-capabilities"
      onKeyDown={(event) => {
        // The key is tested first, so that other keys never trigger an undo. The default is
        // prevented only if something was taken back; otherwise the browser keeps its own handling
        // of the key.
        if (isUndoKey(event) && onUndo()) event.preventDefault()
      }}
    >
      <SegmentedControl
        size="xs"
        ariaLabel={t('debug.mcp.capTypeAria')}
        options={kinds.map(({ kind, labelKey, noneKey }) => ({
          value: kind,
          label: `${t(labelKey)} ${ofKind(kind).length}`,
          disabled: ofKind(kind).length === 0,
          title: ofKind(kind).length === 0 ? t(noneKey) : undefined,
        }))}
        value={shownKind}
        onValueChange={(kind) => setKind(kind as Kind)}
      />
      {shown.length === 0 && <p>{t(kinds.find(({ kind }) => kind === shownKind)!.noneKey)}</p>}
      <ul>
        {shown.map((capability) => {
          const { name, title, uri, uriTemplate, description } = capability
          // The operator is || and not ??, so an empty title also falls through to the name, and
          // then to the URI or its template.
          const label = title || name || uri || uriTemplate
          return (
            <li key={`${name}:${uri ?? uriTemplate}`}>
              <button
                type="button"
                aria-pressed={capability === selected}
                disabled={disabled}
                title={description || label}
                onClick={() => {
                  setSelected(capability)
                  // A second click on the pressed entry does not release it: the capability is
                  // chosen again.
                  onChoose(capability)
                }}
              >
                {label}
                {description && <span>{plainMarkdown(description)}</span>}
              </button>
            </li>
          )
        })}
      </ul>
    </div>
  )
}
