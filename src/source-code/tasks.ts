import type { ScanResult } from '../codescan/model/records'
import type { OpenApiDocument } from '../openapi/document'
import type { ProgramOverview } from './evidence/program-overview'
import type { Outline } from './outline'

/** What the program that reads source code can be asked for, and what it answers. */
export interface SourceTasks {
  /** The document of a project, and what its code leaves open. */
  scan: { ask: { root: string; reviewRoutes?: string[] }; answer: ScanResult }
  /** The code of what a project calls so, as seen from one of its files. */
  named: { ask: { root: string; names: string[]; near: string }; answer: string }
  /** A program in short, as seen from files of it that answer requests. */
  overview: { ask: { root: string; handlers: string[] }; answer: ProgramOverview }
  /** Whether a document passes the validation. */
  validate: { ask: { document: OpenApiDocument }; answer: boolean }
  /**
   * The outlines of these files of a project; those that can't be read are left out. `project` lists all its files, so
   * that imports by name can be followed, too.
   */
  outlines: { ask: { root: string; paths: string[]; project?: string[] }; answer: Record<string, Outline> }
}

export type SourceTask = keyof SourceTasks

export interface ToReader<T extends SourceTask = SourceTask> {
  task: T
  ask: SourceTasks[T]['ask']
}

export type FromReader =
  { progress: { phase: string; detail?: string } } | { answer: unknown } | { failure: string }
