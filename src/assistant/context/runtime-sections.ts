import { cutOff } from '../../base/clipped'
import { knownSecrets } from '../../base/known-secrets'
import { isFilled, isRecord } from '../../base/record'
import type { DatabaseProfile } from '../../bridge/services/database'
import type { DevMcpHttpStatus } from '../../bridge/services/dev-mcp'
import type { RunningMock } from '../../bridge/services/mock'
import { defaultDatabasePort } from '../../datamodel/core/sql/dialects'
import type { VariablesState } from '../../documents/variables/variables-store'
import { serversOf } from '../../openapi/reading/servers'
import { asRedacted, removed } from '../../openapi/secrets/stand-in'
import { isOpenVariable } from '../../request/model/secret-variables'
import { isSameDocument } from './same-document'

// What the assistant is told of everything that has an address. Each section is a text, empty where there is nothing.

/** The document that a conversation is about. */
export interface ActiveDocument {
  id: string
  path?: string | null
  name?: string
}

const linesOf = (lines: readonly (string | false | undefined)[]): string => lines.filter(Boolean).join('\n')

export const serversSection = (document: unknown): string =>
  linesOf(
    (isRecord(document) ? serversOf(document) : []).map(
      ({ url, server: { description } }) =>
        `- ${url}${isFilled(description) ? ` (${description.trim()})` : ''}`,
    ),
  )

export function environmentContextSection({ servers, activeServerId, variables }: VariablesState): string {
  const hidden = variables.filter((variable) => !isOpenVariable(variable)).map(({ value }) => value.trim())
  // Others may repeat them.
  const known = knownSecrets(hidden)
  const named = variables.filter(({ name, enabled }) => enabled && isFilled(name)).slice(0, 30)
  return linesOf([
    ...servers
      .slice(0, 10)
      .map(
        ({ id, name, url }) =>
          url && `- ${name.trim() || url} -> ${url}${id === activeServerId ? ' [active]' : ''}`,
      ),
    named.length > 0 && 'Variables:',
    ...named.map((variable) => {
      const shown = isOpenVariable(variable)
        ? cutOff(known.without(variable.value, asRedacted), 200)
        : removed
      return `- {{${variable.name.trim()}}} = ${shown}`
    }),
  ])
}

export const mockServerLines = ({ url, lanUrl, basePath, routes }: RunningMock, indent = ''): string[] =>
  url
    ? [
        `${indent}- ${url}${lanUrl ? ` (LAN: ${lanUrl})` : ''}${basePath ? ` base path ${basePath}` : ''}`,
        ...routes.slice(0, 8).map(({ method, path }) => `${indent}  ${method.toUpperCase()} ${path}`),
        ...(routes.length > 8 ? [`${indent}  … ${routes.length - 8} more routes`] : []),
      ]
    : []

/** The address of another document's mock would be taken for this one's: only that it runs is told. */
export function mockContextSection(mocks: readonly RunningMock[], active?: ActiveDocument): string {
  if (!active) return linesOf(mocks.slice(0, 5).flatMap((mock) => mockServerLines(mock)))
  const own = mocks.filter(({ documentId }) => documentId === active.id)
  const others = mocks.filter(({ documentId }) => documentId !== active.id)
  return linesOf([
    ...(own.length > 0
      ? [
          `- Status for THIS document ("${active.name || active.id}"): RUNNING`,
          ...own.slice(0, 5).flatMap((mock) => mockServerLines(mock, '  ')),
        ]
      : [
          '- Status for THIS document: NOT RUNNING. No mock URL exists for this document. When the user asks for one, say that the mock is stopped, and offer to start it.',
        ]),
    ...others.slice(0, 3).map(({ documentName, documentId }) => {
      const name = documentName || documentId
      return `- A mock is RUNNING for another document: ${name ? `"${name}"` : 'an unattributed mock'}. Its address is hidden; it is not this document's mock.`
    }),
    others.length > 3 && `- … ${others.length - 3} more mocks running for other documents.`,
  ])
}

export function devMcpContextSection(status: DevMcpHttpStatus, active?: ActiveDocument): string {
  const { running, url, endpoint, specPath } = status
  const address = running && url ? `${url}${endpoint ? ` endpoint ${endpoint}` : ''}` : undefined
  if (!active) return address ? `- Embedded MCP Streamable HTTP: ${url}` : ''
  if (!address) {
    return '- Status for THIS document: NOT RUNNING. No MCP endpoint exists for this document until the embedded server is started for it.'
  }
  if (!specPath || !active.path) {
    return `- Status: RUNNING (document unconfirmed)${endpoint ? ` at endpoint ${endpoint}` : ''}. Do not share the endpoint until it is confirmed to serve this document.`
  }
  if (isSameDocument(specPath, active.path)) return `- Status for THIS document: RUNNING\n  - ${address}`
  const other = specPath.replaceAll('\\', '/').split('/').at(-1) || 'another document'
  return `- Status for THIS document: NOT RUNNING.\n  An embedded MCP server is RUNNING for a different document (${other}). Its address is hidden; it does not serve this document.`
}

export function databaseContextSection(profile: DatabaseProfile | undefined, tableCount: number): string {
  if (!profile) return ''
  const { dialect, database = '', host, port = defaultDatabasePort(dialect) } = profile
  const tables = tableCount > 0 ? ` (${tableCount} introspected tables)` : ''
  return `- Connected ${dialect} database "${database}" at ${host}:${port}${tables}. Read-only access; ask before referencing specific tables.`
}
