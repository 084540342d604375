import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { OpenApiDocument } from '../../openapi/document'
import { type DebugSchemaSource, type DebugSchemas, debugSchemas } from '../model/schemas/debug-schemas'
import { useGraphqlSchemas } from './use-graphql-schemas'

export interface SharedDebugSchemas extends Partial<DebugSchemas> {
  /** The open request's. */
  document?: OpenApiDocument
}

const DebugSchemaContext = createContext<SharedDebugSchemas>({})

/** The schemas of the open request, for all its editors and views. */
export const useDebugSchemas = (): SharedDebugSchemas => useContext(DebugSchemaContext)

export interface DebugSchemaProviderProps {
  /** Keep the object while nothing in it changes. */
  source: DebugSchemaSource
  children: ReactNode
}

export function DebugSchemaProvider({ source, children }: DebugSchemaProviderProps) {
  const graphql = useGraphqlSchemas(source)
  const schemas = useMemo(
    () => ({ ...debugSchemas(source, graphql), document: source.document }),
    [source, graphql],
  )
  return <DebugSchemaContext value={schemas}>{children}</DebugSchemaContext>
}
