/*
 * Shows a configuration text to copy for the agent picked in the list. With a host the texts come
 * from it and are asked for again when the document, the addresses or the token change; in a
 * browser tab they are built on the spot from the port and token typed by the user. Without a
 * document on disk there is no text, so the copy button is disabled and a hint takes its place.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AgentId } from '../../bridge/agent-servers'
import type { DevMcpHttpStatus } from '../../bridge/services/dev-mcp'
import { said } from '../../locales/said'
import { useLineDown } from '../../platform/line-state'
import { Button } from '../../ui-kit/button'
import { Check, Copy } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { useCopy } from '../../ui-kit/use-copy'
import { ToolCard } from '../tool-page'
import type { Transport } from './build-dev-mcp-snippets'
import { buildDevMcpSnippets } from './build-dev-mcp-snippets'

interface ManualSetupProps {
  specPath: string | undefined
  baseUrl: string
  transport: Transport
  status: DevMcpHttpStatus
  /**
   * Port and token count only where there is no host. With one, the address and token come from
   * status.
   */
  port: string
  token: string
  onError: (error: string) => void
}

/**
 * The Record type demands a label for each AgentId, and the order here is the order of the
 * options.
 */
const labels: Record<AgentId, string> = {
  'claude-code-cli': 'Claude Code (CLI)',
  codex: 'Codex CLI (config.toml)',
  'claude-desktop': 'Claude Desktop',
  cursor: 'Cursor (.cursor/mcp.json)',
  'mcp-json': 'Project .mcp.json',
  'claude-code': 'Claude Code (~/.claude.json)',
}

/** What to paste where no button does it. */
export function ManualSetup({ onError, ...inputs }: ManualSetupProps) {
  const { t } = useTranslation()
  const [agent, setAgent] = useState<AgentId>('claude-code-cli')
  // One answer holds the texts for several agents, so picking another agent needs no new question
  // to the host. An agent missing from it gives undefined and leads to the hint.
  const snippet = useSnippets(inputs)[agent]
  const isLineDown = useLineDown()
  const { outcome, copy } = useCopy(1400)
  // A failed copy is told in the page's error notice, as this card has no place of its own for it.
  useEffect(() => {
    if (outcome === 'failed') onError(t('mcpDev.errClipboard'))
  }, [outcome])

  return (
    <ToolCard title={t('mcpDev.manualSection')} description={t('mcpDev.manualDesc')}>
      <div className="kr-mcp-manual">
        <NativeSelect
          aria-label={t('mcpDev.manualSection')}
          value={agent}
          onChange={({ target }) => setAgent(target.value as AgentId)}
        >
          {Object.entries(labels).map(([id, label]) => (
            <option key={id} value={id}>
              {said(label)}
            </option>
          ))}
        </NativeSelect>
        <Button
          leadingIcon={outcome === 'copied' ? <Check /> : <Copy />}
          disabled={!snippet}
          onClick={() => void copy(snippet ?? '')}
        >
          {t(outcome === 'copied' ? 'mcpDev.copied' : 'mcpDev.copy')}
        </Button>
      </div>
      {snippet ? (
        <pre className="kr-mcp-snippet">{snippet}</pre>
      ) : (
        <p className="kr-mcp-snippet">{t(isLineDown ? 'shell.line.down' : 'mcpDev.snippetFallback')}</p>
      )}
    </ToolCard>
  )
}

type Snippets = Partial<Record<AgentId, string>>

/** On the desktop the host writes them: it knows where the program lies. */
function useSnippets(inputs: Omit<ManualSetupProps, 'onError'>): Snippets {
  const { specPath, baseUrl, transport, status, port, token } = inputs
  const [fromHost, setFromHost] = useState<Snippets>({})
  useEffect(() => {
    // Without a host there is nobody to ask, and without a path nothing to name; the returns below
    // cover both cases.
    if (!window.devmcpApi || !specPath) return
    // Belongs to this one run of the effect. The cleanup sets it when an input changes, so a slow
    // answer for the old inputs can't replace the newer one.
    let isOvertaken = false
    const { url = '', token: ownToken = '' } = status
    // An HTTP agent finds its document through the server, so only address and token are sent;
    // over stdio the agent's own command must name path and base address.
    const server = transport === 'http' ? { transport, url, token: ownToken } : { specPath, baseUrl }
    window.devmcpApi.snippets(server).then(
      ({ snippets }) => !isOvertaken && snippets && setFromHost(snippets),
      () => {},
    )
    return () => {
      isOvertaken = true
    }
  }, [specPath, baseUrl, transport, status.url, status.token])
  // Comes after the hooks, since React needs them called in the same order on each render. It also
  // hides texts still held from an earlier document.
  if (!specPath) return {}
  return window.devmcpApi ? fromHost : buildDevMcpSnippets({ specPath, transport, port, token, baseUrl })
}
