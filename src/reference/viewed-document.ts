import { createContext, useContext } from 'react'
import type { OpenApiDocument } from '../openapi/document'

/** The document that is shown: whatever draws a schema looks up its references there. */
export const ViewedDocument = createContext<OpenApiDocument>({})

export const useViewedDocument = (): OpenApiDocument => useContext(ViewedDocument)
