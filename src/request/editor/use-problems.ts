/*
 * Finds problems in parameter values and in a JSON body while somebody edits them. Both hooks work
 * in effects, ignore an answer that newer input has overtaken, and keep the old list when the new
 * one is equal, which spares a render.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isJsonType } from '../../base/media-type'
import { openEditorEngine } from '../../editor/editor-engine'
import { said } from '../../locales/said'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { sameValue } from '../../openapi/text/same-value'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { type ParameterIssue, parameterIssues } from '../model/parameter-issues'
import type { ParameterValues } from '../model/saved-debug-request'
import { checkValue } from './check-value'

/** What is wrong with the values of a request's parameters. */
export function useParameterIssues(
  parameters: readonly Parameter[],
  values: ParameterValues,
  document: OpenApiDocument | undefined,
): readonly ParameterIssue[] {
  const { t } = useTranslation()
  const [issues, setIssues] = useState<readonly ParameterIssue[]>([])
  useEffect(() => {
    let isLatest = true
    parameterIssues(parameters, values, document, checkValue, t).then((found) => {
      if (isLatest) setIssues((now) => (sameValue(found, now) ? now : found))
    })
    return () => {
      isLatest = false
    }
  }, [parameters, values, document, t])
  return issues
}

/**
 * Each change starts the wait anew: edits at 0, 100 and 200 ms lead to one check at 600 ms.
 */
const quietMs = 400

/** What its editor marks in a JSON body, also while no editor shows it. */
export function useBodyProblems(body: string, contentType: string): readonly string[] {
  const { request: schema } = useDebugSchemas()
  const [engine] = useState(openEditorEngine)
  const [problems, setProblems] = useState<readonly string[]>([])
  // Other media types become an empty text instead of skipping the effect, so problems found
  // earlier disappear when the type changes.
  const text = isJsonType(contentType) ? body : ''
  useEffect(() => {
    let isLatest = true
    const check = async () => {
      // A failed analysis counts as no findings, so it clears the list.
      const found = text
        ? await engine.ask('analyse', { text, mode: 'json', schema, check: 'schema' }).catch(() => undefined)
        : undefined
      if (!isLatest) return
      const next = (found?.diagnostics ?? []).map(({ message }) => message)
      setProblems((now) => (sameValue(next, now) ? now : next))
    }
    const timer = setTimeout(check, quietMs)
    return () => {
      isLatest = false
      clearTimeout(timer)
    }
  }, [engine, text, schema])
  return problems.map((message) => said(message))
}
