import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, relative, sep } from 'node:path'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import type { StdioPolicy } from '../../../bridge/services/stdio-policy'
import { readIfThere } from '../../read-if-there'
import { writeWhole } from '../../write-whole'

const nothingAllowed = { enabled: false, allowCommands: [], allowEnv: [], allowCwdRoots: [] }

/** What a request wants to start. It may stem from somebody else's document. */
export interface StdioCommand {
  command?: string
  args?: string[]
  cwd?: string
  env?: Record<string, string>
}

export const policyPath = (folder: string): string => join(folder, 'stdio-policy.json')

/** Which local programs may be started. Its owner edits the file by hand; until then nothing is allowed. */
export async function readStdioPolicy(folder: string): Promise<StdioPolicy> {
  const path = policyPath(folder)
  const text = await readIfThere(path)
  if (text === null) {
    await writeWhole(path, `${JSON.stringify(nothingAllowed, null, 2)}\n`)
    return nothingAllowed
  }
  const policy = tryJson(text)
  if (!isRecord(policy)) throw new Error(`The STDIO policy in ${path} is not valid JSON.`)
  const texts = (value: unknown) =>
    Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : []
  return {
    enabled: policy.enabled === true,
    allowCommands: texts(policy.allowCommands),
    allowEnv: texts(policy.allowEnv),
    allowCwdRoots: texts(policy.allowCwdRoots),
  }
}

/** The command as it may be started, its folder resolved. Fails, and says where to allow it, unless the policy does. */
export async function permit(wanted: StdioCommand, folder: string) {
  const { command = '', args = [], cwd, env = {} } = wanted
  const policy = await readStdioPolicy(folder)
  const refuse = (what: string): never => {
    throw new Error(`The STDIO policy does not allow ${what}. You can change it in ${policyPath(folder)}.`)
  }
  if (!policy.enabled) refuse('local programs')
  if (!policy.allowCommands.includes(command)) refuse(`the command "${command}"`)
  for (const name of Object.keys(env)) {
    if (!policy.allowEnv.includes(name)) refuse(`the environment variable ${name}`)
  }
  const roots = await Promise.all(policy.allowCwdRoots.map((root) => realpath(root).catch(() => null)))
  const start = cwd ? await realpath(cwd).catch(() => refuse(`the working directory ${cwd}`)) : undefined
  if (start && !roots.some((root) => root !== null && isWithin(root, start)))
    refuse(`the working directory ${cwd}`)
  return {
    command,
    args: args.map(String),
    env,
    cwd: start ?? roots.find((root) => root !== null) ?? homedir(),
  }
}

function isWithin(root: string, path: string): boolean {
  const way = relative(root, path)
  // On Windows another drive gives a full path.
  return way !== '..' && !way.startsWith(`..${sep}`) && !/^([a-z]:|[\\/])/i.test(way)
}
