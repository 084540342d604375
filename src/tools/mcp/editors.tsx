/*
 * Shows the agents that the host finds for one document and connects or disconnects them. The list
 * is read from the host on mounting, again for another document, and after each toggle, so a row
 * shows what the host reports and not what a click hoped for. Writing goes through the parent's
 * attempt, which catches failures and shows them, while failures of reading go to onError. A
 * shared counter decides which of several overlapping reads may still change the list.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { DevMcpHttpStatus, DevMcpTarget } from '../../bridge/services/dev-mcp'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { Braces, MousePointer2, SquareTerminal } from '../../ui-kit/icons'
import { ToolCard } from '../tool-page'
import type { Transport } from './build-dev-mcp-snippets'

interface EditorsProps {
  specPath: string
  baseUrl: string
  transport: Transport
  status: DevMcpHttpStatus
  attempt: (action: () => Promise<void>) => Promise<void>
  onError: (error: string) => void
}

const icons: Record<string, ReactNode> = {
  cursor: <MousePointer2 />,
  'mcp-json': <Braces />,
}

/** The coding agents on this machine; one button writes our server into an agent's configuration or takes it away. */
export function Editors({ specPath, baseUrl, transport, status, attempt, onError }: EditorsProps) {
  const { t } = useTranslation()
  const [targets, setTargets] = useState<DevMcpTarget[]>([])
  const [busyId, setBusyId] = useState('')
  // Number of the latest read. A ref rather than state, because raising it must not draw the list
  // again and a running load must see the present value.
  const questions = useRef(0)
  const isHttp = transport === 'http'

  const load = useCallback(async () => {
    const mine = ++questions.current
    try {
      const answer = granted(await window.devmcpApi!.targets({ specPath }))
      // Takes the answer only if no later read began meanwhile. Read 1 for one document, a cleanup
      // that raises the counter to 2 and read 3 for the next document leave answer 1 without
      // effect.
      if (mine === questions.current) setTargets(answer.targets)
    } catch (error) {
      if (mine === questions.current) onError(errorText(error))
    }
  }, [specPath, onError])
  useEffect(() => {
    void load()
    return () => {
      // Outdates the read that is still on its way, so neither its list nor its error arrives
      // after the document changed or the card went away.
      questions.current++
    }
  }, [load])

  // Removes an entry that serves this document or whose server is off; otherwise writes one. An
  // entry that serves another document is therefore replaced, not removed.
  async function toggle({ id: target, configured, serves }: DevMcpTarget) {
    setBusyId(target)
    // The parent's attempt swallows the rejection after showing it, so the two steps after it run
    // even when the host refuses.
    await attempt(async () => {
      const { url = '', token = '' } = status
      // Over HTTP an agent needs the address and token of the running server; over stdio it gets
      // the API's base address instead.
      const server = isHttp ? ({ transport: 'http', url, token } as const) : { baseUrl }
      granted(
        configured || serves === ''
          ? await window.devmcpApi!.remove({ target, specPath })
          : await window.devmcpApi!.set({ target, specPath, ...server }),
      )
    })
    setBusyId('')
    await load()
  }

  return (
    <ToolCard
      title={t('mcpDev.editorsSection')}
      description={t(isHttp ? 'mcpDev.editorsDescHttp' : 'mcpDev.editorsDescStdio')}
    >
      <ul className="kr-mcp-editors">
        {targets.map((target) => {
          // The host's word on serves has three cases: undefined adds no line, empty says that the
          // server is off, and a path is shown by its last part, '/apis/shop.yaml' as 'shop.yaml'.
          const { id, path, scope, configured, serves } = target
          // An entry whose server is off is of no use to anybody else.
          const isKnown = configured || serves === ''
          const label = said(target.label)
          const isShared = isHttp && scope === 'workspace'
          // Blocks connecting over HTTP for entries in the workspace and while no running server
          // has an address. It does not block disconnecting, because the button looks at it only
          // for entries that are not known.
          const isOutOfReach = isHttp && (isShared || !status.running || !status.url)
          return (
            <li key={id}>
              <span aria-hidden="true">{icons[id] ?? <SquareTerminal />}</span>
              <div>
                <strong>{label}</strong>
                <code title={path}>{path}</code>
                {isShared && <small>{t('mcpDev.workspaceTokenWarning')}</small>}
                {serves !== undefined && (
                  <small title={serves}>
                    {serves
                      ? t('mcpDev.serves', { document: serves.replace(/.*[\\/]/, '') })
                      : t('mcpDev.serverIsOff')}
                  </small>
                )}
              </div>
              <mark data-tone={configured ? 'success' : undefined}>
                {t(configured ? 'mcpDev.configured' : 'mcpDev.available')}
              </mark>
              <Button
                size="xs"
                aria-label={`${t(isKnown ? 'mcpDev.disconnect' : 'mcpDev.connect')}: ${label}`}
                disabled={busyId === id || (!isKnown && isOutOfReach)}
                onClick={() => void toggle(target)}
              >
                {busyId === id ? '…' : t(isKnown ? 'mcpDev.disconnect' : 'mcpDev.connect')}
              </Button>
            </li>
          )
        })}
      </ul>
    </ToolCard>
  )
}
