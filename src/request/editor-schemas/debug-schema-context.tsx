import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { OpenApiDocument } from '../../openapi/document'
import { type DebugSchemaSource, type DebugSchemas, debugSchemas } from '../model/schemas/debug-schemas'
import { useGraphqlSchemas } from './use-graphql-schemas'

export interface SharedDebugSchemas extends Partial<DebugSchemas> {
  /** The open request's. */
  document?: OpenApiDocument
  /** The environment whose variables it takes. */
  serverId?: string
}

const DebugSchemaContext = createContext<SharedDebugSchemas>({})

/** The schemas of the open request, for all its editors and views. */
export const useDebugSchemas = (): SharedDebugSchemas => useContext(DebugSchemaContext)

export interface DebugSchemaProviderProps {
  /** Keep the object while nothing in it changes. */
  source: DebugSchemaSource
  serverId?: string
  children: ReactNode
}

export function DebugSchemaProvider({ source, serverId, children }: DebugSchemaProviderProps) {
  const graphql = useGraphqlSchemas(source)
  const schemas = useMemo(
    () => ({ ...debugSchemas(source, graphql), document: source.document, serverId }),
    [source, graphql, serverId],
  )
  return <DebugSchemaContext value={schemas}>{children}</DebugSchemaContext>
}
