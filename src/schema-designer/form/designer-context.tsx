import { createContext, type ReactNode, useContext } from 'react'
import type { JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import type { Dialect } from '../model/dialect'

export interface NestedEditor {
  schema: Schema
  /** From the schema that holds it. */
  path: readonly string[]
  onChange: (schema: Schema) => void
}

export interface DesignerSurroundings {
  /** Where references lead. */
  document: unknown
  dialect: Dialect
  disabled: boolean
  /** Draws the designer of a part of the schema. */
  renderEditor: (editor: NestedEditor) => ReactNode
}

export const DesignerContext = createContext<DesignerSurroundings | null>(null)

export const useDesigner = (): DesignerSurroundings => useContext(DesignerContext)!

/**
 * Whether to offer a keyword that came with OpenAPI 3.1: in an older document only where it stands already, so that it
 * can go.
 */
export function useNewKeywords(schema: JsonObject): (keyword: string) => boolean {
  const { dialect } = useDesigner()
  return (keyword) => dialect === 'json-schema' || schema[keyword] !== undefined
}
