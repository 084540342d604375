/*
 * Lets the user try the connection to an MCP server before any agent depends on it. One click
 * sends the document's path and base address to the host; the answer becomes either a list of
 * tools or an error text, never both. The count and the catalogue below are drawn from that single
 * outcome. The parent gives this component a key made of path and address, so a change of either
 * mounts it afresh and drops the old result.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { DevMcpTool } from '../../bridge/services/dev-mcp'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { CircleCheck, CircleX } from '../../ui-kit/icons'
import { McpToolCatalog } from './mcp-tool-catalog'

/**
 * Told apart by which key is present, so the markup tests with 'tools' in outcome. Undefined means
 * that nothing was tried yet or a check is under way.
 */
type Outcome = { tools: DevMcpTool[] } | { error: string }

/** Asks the server for its tools, as an agent would. */
export function CheckServer({ specPath, baseUrl }: { specPath: string | undefined; baseUrl: string }) {
  const { t } = useTranslation()
  const [outcome, setOutcome] = useState<Outcome>()
  const [isChecking, setChecking] = useState(false)

  async function check() {
    setChecking(true)
    // Clears the last verdict first, so an old success is not on show while the new check runs.
    setOutcome(undefined)
    try {
      // The assertions hold because the button is disabled without the host's bridge or a path.
      const answer = granted(await window.devmcpApi!.check({ specPath: specPath!, baseUrl }))
      setOutcome({ tools: answer.toolDetails })
    } catch (error) {
      setOutcome({ error: errorText(error) })
    }
    // Reached after success and failure alike, since the catch above turns a rejection into an
    // outcome.
    setChecking(false)
  }

  return (
    <>
      <div className="kr-mcp-check" role="status">
        <Button
          loading={isChecking}
          disabled={!window.devmcpApi || specPath === undefined}
          onClick={() => void check()}
        >
          {t(isChecking ? 'mcpDev.checking' : 'mcpDev.testConnection')}
        </Button>
        {outcome && 'tools' in outcome && (
          <span data-tone="success">
            <CircleCheck aria-hidden />
            {t('mcpDev.toolsAvailable', { count: outcome.tools.length })}
          </span>
        )}
        {outcome && 'error' in outcome && (
          <span data-tone="danger">
            <CircleX aria-hidden />
            {said(outcome.error)}
          </span>
        )}
      </div>
      {outcome && 'tools' in outcome && <McpToolCatalog tools={outcome.tools} />}
    </>
  )
}
