import type { ErrorDisplayKind } from './request-error'

/** The title of the error card. */
export const errorTitleKeys: Record<ErrorDisplayKind, string> = {
  model_missing: 'responseError.modelMissing',
  model_connection: 'responseError.modelConnection',
  authentication: 'responseError.authentication',
  contract: 'responseError.contract',
  desktop: 'responseError.titleDesktop',
  network: 'responseError.titleNetwork',
  timeout: 'responseError.titleTimeout',
  config: 'responseError.titleConfig',
  unknown: 'responseError.title',
}

/** The tabs of a response. */
export const responseTabKeys = {
  Preview: 'debug.tabPreview',
  Raw: 'debug.tabRaw',
  Headers: 'scenario.responseHeaders',
  Assertions: 'debug.tabAssertions',
  Console: 'debug.tabConsole',
}

/** What the preview of data calls a value, and the style that it gets. */
export const previewKinds = {
  object: { style: 'text', label: 'object' },
  array: { style: 'text', label: 'array' },
  element: { style: 'text', label: 'element' },
  string: { style: 'string', label: 'string' },
  attribute: { style: 'string', label: 'attr' },
  number: { style: 'number', label: 'number' },
  boolean: { style: 'boolean', label: 'bool' },
  null: { style: 'null', label: 'null' },
  text: { style: 'text', label: 'text' },
  truncated: { style: 'truncated', label: 'limit' },
}

/** Of the preview's list, unless its owner says something sound. */
export const previewRowHeight = (wanted?: unknown): number =>
  typeof wanted === 'number' && Number.isFinite(wanted) && wanted > 0 ? wanted : 28
export const previewOverscan = (wanted?: unknown): number =>
  typeof wanted === 'number' && Number.isFinite(wanted) && wanted >= 0 ? Math.floor(wanted) : 10
