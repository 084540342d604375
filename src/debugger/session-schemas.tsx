import { type ReactNode, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { DebugSchemaProvider } from '../request/editor-schemas/debug-schema-context'
import type { DebugSession } from './session/debug-session'
import { type DebugSessionStore, useDebugSessionStore } from './session/debug-session-store'

export interface SessionSchemasProps {
  session: DebugSession
  /** The editors and views of the open request. */
  children: ReactNode
}

/** Gives all editors and views of a request the schemas of what they show. */
export function SessionSchemas({ session, children }: SessionSchemasProps) {
  const { store, protocol, parsed } = session
  const messageGroups = useMessageSchemas(store)
  const state = useDebugSessionStore(
    store,
    useShallow(({ protocolConfig, selectedMessage, bodyType, body, result, discovery }) => ({
      protocolConfig,
      selectedMessage,
      bodyType,
      // Elsewhere no schema depends on what is typed.
      body: protocol === 'graphql' || protocol === 'mcp' ? body : '',
      status: result?.status,
      responseType: contentTypeOf(result?.headers),
      discovery,
    })),
  )
  const source = useMemo(
    () => ({
      ...state,
      messageGroups,
      protocol,
      document: parsed.doc ?? undefined,
      operation: parsed.op ?? undefined,
    }),
    [state, messageGroups, protocol, parsed],
  )
  return (
    <DebugSchemaProvider source={source} serverId={session.variableHome()}>
      {children}
    </DebugSchemaProvider>
  )
}

/** Stays the same while only the texts of messages change. */
function useMessageSchemas(store: DebugSessionStore) {
  const parts = useDebugSessionStore(
    store,
    useShallow(({ messageGroups }) =>
      messageGroups.flatMap(({ id, requestSchema, responseSchema }) => [id, requestSchema, responseSchema]),
    ),
  )
  return useMemo(() => store.getState().messageGroups, [store, parts])
}

function contentTypeOf(headers: Record<string, string | string[]> = {}): string {
  const name = Object.keys(headers).find((each) => each.toLowerCase() === 'content-type')
  return String([name && headers[name]].flat()[0] ?? '')
}
