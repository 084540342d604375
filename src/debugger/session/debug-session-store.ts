import { createStore, type StoreApi, useStore } from 'zustand'
import type { RequestErrorKind } from '../../request/model/request-error'
import type { ParameterValues } from '../../request/model/saved-debug-request'
import { addressAfterRows, rowsAfterAddress } from '../../request/model/sending/query-rows'
import type { RequestState } from '../../request/model/sending/request-state'
import { withUrlParameters } from '../../request/model/sending/url-parameters'
import { boundConsoleEntries, type ConsoleEntry } from '../../tools/console/console-entry'
import { type DebugSessionState, idleRun, type RunState } from './model/session-state'

/** What has no setter is written with the store's own `setState`. */
const plainFields = [
  'serverId',
  'requestMethod',
  'auth',
  'parameters',
  'settings',
  'body',
  'bodyType',
  'headersText',
  'scripts',
  'protocolConfig',
  'messageGroups',
  'selectedMessage',
  'awaitingMessage',
  'showSessionLog',
  'state',
  'warnings',
  'result',
  'scriptReport',
  'messages',
  'connected',
  'running',
  'sending',
] as const satisfies (keyof DebugSessionState)[]

/** A value, or what makes it from the current one. */
type Next<Value> = Value | ((current: Value) => Value)

type PlainSetters = {
  [Field in (typeof plainFields)[number] as `set${Capitalize<Field>}`]: (
    next: Next<DebugSessionState[Field]>,
  ) => void
}

export interface DebugSessionSetters extends PlainSetters {
  /** Path parameters follow the URL's placeholders, and rows what its query says of them. */
  setUrl: (next: Next<string>) => void
  /** What a row says, the URL's query no longer says otherwise. */
  setValues: (next: Next<ParameterValues>) => void
  /** Without a code the earlier one stays; the empty text clears both. */
  setError: (next: Next<string>, code?: RequestErrorKind) => void
  setConsoleEntries: (next: Next<ConsoleEntry[]>) => void
  appendConsoleEntries: (entries: ConsoleEntry[]) => void
}

/** One open request: how it is edited, and how its last run went. */
export type DebugSessionStore = StoreApi<DebugSessionState & DebugSessionSetters>

const consoleBudget = 512 * 1024

const resolved = <Value>(next: Next<Value>, current: Value): Value =>
  typeof next === 'function' ? (next as (current: Value) => Value)(current) : next

export const createDebugSessionStore = (
  request: RequestState,
  run: Partial<RunState> = {},
): DebugSessionStore =>
  createStore((set) => {
    const plainSetters = plainFields.map((field) => [
      `set${field[0]!.toUpperCase()}${field.slice(1)}`,
      (next: Next<unknown>) => set((state) => ({ [field]: resolved(next, state[field]) })),
    ])
    return {
      ...idleRun,
      ...run,
      ...request,
      ...(Object.fromEntries(plainSetters) as PlainSetters),
      setUrl: (next) =>
        set(({ url, parameters, values }) => {
          const changed = resolved(next, url)
          return {
            url: changed,
            parameters: withUrlParameters(parameters, changed),
            values: rowsAfterAddress(values, parameters, changed, url),
          }
        }),
      setValues: (next) =>
        set(({ url, values }) => {
          const changed = resolved(next, values)
          return { values: changed, url: addressAfterRows(url, changed, values) }
        }),
      setError: (next, code) =>
        set(({ error, errorCode }) => {
          const text = resolved(next, error)
          return { error: text, errorCode: text ? (code ?? errorCode) : null }
        }),
      setConsoleEntries: (next) =>
        set(({ consoleEntries }) => ({
          consoleEntries: boundConsoleEntries(resolved(next, consoleEntries), consoleBudget),
        })),
      appendConsoleEntries: (entries) => {
        if (entries.length === 0) return
        set(({ consoleEntries }) => ({
          consoleEntries: boundConsoleEntries([...consoleEntries, ...entries], consoleBudget),
        }))
      },
    }
  })

/** Draws again when what the selector picks is another value. */
export const useDebugSessionStore = <Selected>(
  store: DebugSessionStore,
  select: (state: DebugSessionState & DebugSessionSetters) => Selected,
): Selected => useStore(store, select)
