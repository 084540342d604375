import { existsSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import agentStarter from '../../scripts/installed-agents.mjs?raw'

/** Where a program lies that was unpacked from a release: all its versions, and what starts the current one. */
export interface Installation {
  folder: string
  /** The name of the version's folder that runs. */
  running: string
}

/** A clone builds itself from its sources and has none. */
export function ownInstallation(
  program = join(dirname(fileURLToPath(import.meta.url)), '..'),
): Installation | undefined {
  const versions = dirname(program)
  return existsSync(join(versions, 'current'))
    ? { folder: dirname(versions), running: basename(program) }
    : undefined
}

/**
 * What coding agents are told to start: their settings outlive many versions. Earlier releases had no such file, so it is
 * put there; where nobody may write, nothing replaces the version that runs either.
 */
export function agentProgramIn({ folder, running }: Installation): string {
  const starter = join(folder, 'agents.mjs')
  try {
    if (!existsSync(starter)) writeFileSync(starter, agentStarter)
    return starter
  } catch {
    return join(folder, 'versions', running, 'dev-mcp/main.js')
  }
}
