/*
 * Shows a generated program with selects for language and client and with buttons to take it
 * along. It keeps no choice of its own: each change goes to the parent as a pair, and the parent
 * passes the new code back. If there is a problem, a notice stands in place of the code and the
 * buttons are disabled, but the selects remain usable unless disabled themselves.
 */
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { HighlightedCode } from '../../reference/code/highlighted-code'
import { clientCodeGroups, clientLabel } from '../../snippets/client-code'
import { Notice } from '../../ui-kit/notice'
import { Select } from '../../ui-kit/select'
import { CodeActions } from './code-actions'
import './client-code-view.css'

export interface ClientCodeViewProps {
  /** The method and the address that the program calls. */
  endpoint: string
  language: string
  client: string
  code: string
  /** Why the chosen client has no program for the request: others may. */
  problem?: string
  /**
   * Locks the two selects only. Copying and downloading depend on the problem instead.
   */
  disabled?: boolean
  onChange: (target: { language: string; client: string }) => void
  /** Stands before what can be done with the program. */
  children?: ReactNode
}

/**
 * Languages that are missing here use their own name as the ending.
 */
const fileEndings: Record<string, string> = {
  csharp: 'cs',
  clojure: 'clj',
  fsharp: 'fs',
  javascript: 'js',
  kotlin: 'kt',
  node: 'js',
  objc: 'm',
  ocaml: 'ml',
  powershell: 'ps1',
  python: 'py',
  ruby: 'rb',
  rust: 'rs',
  shell: 'sh',
}

/** A program that sends a request, and the choice of its language. */
export function ClientCodeView({
  endpoint,
  language,
  client,
  code,
  problem,
  disabled,
  onChange,
  children,
}: ClientCodeViewProps) {
  const { t } = useTranslation()
  const groups = useMemo(clientCodeGroups, [])
  // An unknown language falls back to the first group for the selects, while the code is still
  // shown under its given language and downloaded as "txt".
  const known = groups.find((group) => group.language === language)
  const group = known ?? groups[0]!
  const { clients } = group
  // Makes a file name of the endpoint: "GET /books/{id}" becomes "get-books-id", and in shell the
  // file is "get-books-id-client.sh". Each run of other characters becomes a single dash, so one
  // at either end is all there is to trim. If nothing is left, "client" is used.
  const name =
    endpoint
      .replace(/[^a-z\d]+/gi, '-')
      .replace(/^-|-$/g, '')
      .toLowerCase() || 'client'
  return (
    <div className="kr-client-code">
      <header>
        <Select
          size="xs"
          ariaLabel={t('aiChat.cards.clientCode.languageAria')}
          value={group.language}
          disabled={disabled}
          options={groups.map((group) => ({ value: group.language, label: group.label }))}
          onValueChange={(next) => {
            // Clients belong to their language, so a new language starts with its first one and
            // the old client is not carried over.
            const [first = ''] = groups.find((group) => group.language === next)?.clients ?? []
            onChange({ language: next, client: first })
          }}
        />
        {clients.length > 1 && (
          <Select
            size="xs"
            ariaLabel={t('aiChat.cards.clientCode.httpClientAria')}
            value={clients.includes(client) ? client : clients[0]!}
            disabled={disabled}
            options={clients.map((name) => ({ value: name, label: clientLabel(name) }))}
            onValueChange={(next) => onChange({ language: group.language, client: next })}
          />
        )}
        {children}
        <CodeActions
          code={code}
          fileName={`${name}-client.${known ? (fileEndings[language] ?? language) : 'txt'}`}
          disabled={problem !== undefined}
        />
      </header>
      {problem === undefined ? (
        <HighlightedCode code={code} language={language} />
      ) : (
        <Notice variant="warning">{problem}</Notice>
      )}
    </div>
  )
}
