/*
 * Reads and writes the settings as one whole object, and lets the user pick a file.
 */
import type { Answer, Opaque } from '../answers'
import { field, operationsOver, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'

export interface FileFilter {
  name: string
  /** Without dots. */
  extensions: string[]
}

/**
 * A config of null is a valid answer to a read, and filePath may be missing after a pick: handle
 * both.
 */
export interface AppSettingsRequests {
  'app-settings:read': () => Answer<{ config: Opaque | null }>
  'app-settings:write': (ask: { config: Opaque }) => Answer
  'app-settings:pick-file': (ask: { title: string; filters: FileFilter[] }) => Answer<{ filePath?: string }>
}

export function appSettingsApi(line: Line) {
  // The pick ends when a person decides, so it alone is marked that way.
  const { invoker } = operationsOver<AppSettingsRequests>(line, { 'app-settings:pick-file': waitsForPerson })
  return {
    read: invoker('app-settings:read'),
    write: invoker('app-settings:write', field('config')<Opaque>),
    pickFile: invoker('app-settings:pick-file', same<{ title: string; filters: FileFilter[] }>),
  }
}
