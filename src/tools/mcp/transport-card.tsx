/*
 * Lets the user choose between stdio and HTTP and, for HTTP, shows one of two forms. With a host
 * it starts and stops the server and shows its address and token; in a browser tab it can start
 * nothing, so it asks for port and token and shows the command to run by hand. Values and status
 * belong to the parent, and this card holds just the busy mark. A start passes the port checks
 * here before the parent's onStart reaches the host.
 */
import { useState } from 'react'
import { Trans, useTranslation } from 'react-i18next'
import { readPort } from '../../base/read-number'
import type { DevMcpHttpStatus } from '../../bridge/services/dev-mcp'
import { Button } from '../../ui-kit/button'
import { Play, Square } from '../../ui-kit/icons'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { TextInput } from '../../ui-kit/text-input'
import { CopyButton } from '../copy-button'
import { ToolCard, ToolField } from '../tool-page'
import type { Transport } from './build-dev-mcp-snippets'
import { programForTab } from './build-dev-mcp-snippets'

interface TransportCardProps {
  transport: Transport
  onTransport: (transport: Transport) => void
  status: DevMcpHttpStatus
  /**
   * Text as typed, or the real port while the server runs.
   */
  port: string
  onPort: (port: string) => void
  mockPort: string
  onMockPort: (port: string) => void
  /** Typed by hand in a browser tab. */
  token: string
  onToken: (token: string) => void
  /**
   * False without a document on disk. It holds back the start only; a running server can be
   * stopped regardless.
   */
  canStart: boolean
  /**
   * Must not reject: toggle takes the busy mark away after waiting and has no catch. The parent
   * keeps to this by running both actions through attempt.
   */
  onStart: (mockPort?: number) => Promise<void>
  onStop: () => Promise<void>
  onError: (error: string) => void
}

/** How agents reach the server. Over HTTP it runs here, and can be started and stopped. */
export function TransportCard(props: TransportCardProps) {
  const { transport, onTransport, status, port, onPort, mockPort, token, onToken, canStart } = props
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)

  async function toggle() {
    // Undefined stands for both an empty field and an unusable number; the check below tells them
    // apart.
    const preferred = readPort(mockPort)
    // The ports matter for a start alone, so a stop is never refused because of them.
    if (!status.running) {
      if (readPort(port) === undefined) return props.onError(t('mcpDev.errHttpPort'))
      // The mock port may be left out: '' passes and is handed on as undefined, while '70000' is
      // refused with a message.
      if (mockPort.trim() && preferred === undefined) return props.onError(t('mcpDev.errMockPort'))
    }
    // Set after the checks, so a refused port doesn't leave the button loading.
    setBusy(true)
    await (status.running ? props.onStop() : props.onStart(preferred))
    setBusy(false)
  }

  // Used by both forms. With a host it is locked while the server runs, as it then shows the port
  // in use. In a tab it feeds the command shown, where 3333 stands in for a port that can't be
  // read.
  const portField = (
    <ToolField label={t('mcpDev.httpPort')}>
      <TextInput
        inputMode="numeric"
        value={port}
        disabled={status.running}
        onChange={({ target }) => onPort(target.value)}
      />
    </ToolField>
  )
  // For HTTP the two blocks exclude each other by the presence of the host's bridge. The address
  // row shows the first ten characters of the token, while its copy button hands over the whole.
  return (
    <ToolCard title={t('mcpDev.transportSection')} description={t('mcpDev.transportDesc')}>
      <SegmentedControl
        ariaLabel={t('mcpDev.transportSection')}
        value={transport}
        onValueChange={(next) => onTransport(next as Transport)}
        options={[
          { value: 'stdio', label: t('mcpDev.stdioOption') },
          { value: 'http', label: t('mcpDev.httpOption') },
        ]}
      />
      {transport === 'http' && window.devmcpApi && (
        <>
          <div className="kr-tool-fields">
            {portField}
            <ToolField label={t('mcpDev.mockPort')}>
              <TextInput
                inputMode="numeric"
                placeholder={t('mcpDev.ephemeral')}
                value={mockPort}
                disabled={status.running}
                onChange={({ target }) => props.onMockPort(target.value)}
              />
            </ToolField>
            <Button
              variant={status.running ? 'secondary' : 'primary'}
              leadingIcon={status.running ? <Square /> : <Play />}
              loading={busy}
              disabled={!canStart && !status.running}
              onClick={() => void toggle()}
            >
              {t(status.running ? 'mcpDev.stopServer' : 'mcpDev.startServer')}
            </Button>
          </div>
          {status.running && status.specPath && (
            <p className="kr-mcp-hint">
              <bdi>{t('mcpDev.serves', { document: status.specPath })}</bdi>
            </p>
          )}
          {status.running && (
            <div className="kr-mcp-address">
              <code>{status.url}</code>
              <CopyButton text={status.url ?? ''} label={t('mcpDev.copyEndpointUrl')} />
              <code>Bearer {status.token?.slice(0, 10)}…</code>
              <CopyButton text={status.token ?? ''} label={t('mcpDev.copyBearerToken')} />
            </div>
          )}
        </>
      )}
      {transport === 'http' && !window.devmcpApi && (
        <>
          <div className="kr-tool-fields">
            {portField}
            <ToolField label={t('mcpDev.bearerToken')}>
              <TextInput
                placeholder={t('mcpDev.tokenPlaceholder')}
                value={token}
                onChange={({ target }) => onToken(target.value)}
              />
            </ToolField>
          </div>
          <p className="kr-mcp-hint">
            <Trans
              i18nKey="mcpDev.cliHint"
              values={{
                command: `${programForTab.join(' ')} http --spec your-api.yaml --port ${readPort(port) ?? 3333}`,
              }}
              components={{ code: <code /> }}
            />
          </p>
        </>
      )}
    </ToolCard>
  )
}
