import type { Knowledge, Tracing } from '../program/natives'
import type { Module } from '../program/values'
import type { PathStyle } from './path-styles'

/** How a framework writes the operations of an API, and how its files are known: without that, it is never used. */
export type Framework = Reading & ({ uses: RegExp } | { places: RegExp })

interface Reading extends Knowledge {
  /** Its own, by which its operations are told from those of others. */
  style: PathStyle
  /** Stands in the text of each file that uses it. */
  uses?: RegExp
  /** Files that stand there are its own, and it loads them itself. */
  places?: RegExp
  /** All its routes stand in marks or names of files: no code adds any while it runs. */
  isMarked?: true
  /** What has to be known of a program before any of its files runs. */
  prepare?(tracer: Tracing): void
  /** Finds what stands in marks and names; calls are found by following the program. */
  read?(tracer: Tracing, module: Module): void
  /** The same for what only all files together say; each of them has been read. */
  readAll?(tracer: Tracing, modules: readonly Module[]): void
  /**
   * The base path that the program of a file is usually deployed at; what it does never depends on that.
   */
  standsAt?(tracer: Tracing, module: Module, told: Deployment): string | undefined
}

/** What files beside the code say about its deployment. */
export interface Deployment {
  /** What archives are called where they are deployed to a server. */
  deployed: ReadonlySet<string>
  /** Below which paths containers have their programs. */
  contexts: ReadonlySet<string>
}
