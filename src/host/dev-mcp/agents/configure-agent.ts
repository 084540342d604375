import { readFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { errorText } from '../../../base/error-text'
import { isRecord, type JsonObject, listOf, textOf } from '../../../base/record'
import { type AgentServer, tomlTable } from '../../../bridge/agent-servers'
import { valueAt } from '../../../openapi/json-pointer'
import { sameValue } from '../../../openapi/text/same-value'
import { readIfThere } from '../../read-if-there'
import { writeWhole } from '../../write-whole'
import type { Agent } from './agents'
import { editJson, readJson } from './edit-json'
import { editToml, readToml } from './edit-toml'

const isToml = ({ path }: Agent): boolean => path.endsWith('.toml')

function read(agent: Agent, text: string): unknown {
  try {
    const content = isToml(agent) ? readToml(text) : readJson(text)
    if (isRecord(content)) return content
    throw new Error('It holds no object.')
  } catch (error) {
    throw new Error(`${agent.path} can't be read, so it was left as it is. ${errorText(error)}`)
  }
}

/** What the agent's configuration says of our server. A file that can't be read knows nothing. */
async function entryOf(agent: Agent): Promise<JsonObject | undefined> {
  try {
    const entry = valueAt(read(agent, (await readIfThere(agent.path)) ?? ''), agent.keys)
    return isRecord(entry) ? entry : undefined
  } catch {
    return undefined
  }
}

/**
 * The document that our server has for an agent, if the agent knows it. One that comes over HTTP gets that of the server
 * which runs: none as long as none does.
 */
export async function servedTo(agent: Agent, running?: string): Promise<{ specPath?: string } | undefined> {
  const entry = await entryOf(agent)
  if (!entry) return undefined
  const args = listOf(entry.args)
  const spec = args[args.indexOf('--spec') + 1]
  return { specPath: args.includes('--spec') ? resolve(dirname(agent.path), textOf(spec)) : running }
}

/** Writes our entry into the agent's configuration, or takes it away. Nothing else in the file changes. */
export async function configureAgent(agent: Agent, server: AgentServer | undefined): Promise<void> {
  const stored = await readIfThere(agent.path)
  const text = stored ?? ''
  const before = read(agent, text)
  const edited = isToml(agent)
    ? editToml(text, agent.keys, server && tomlTable(server))
    : editJson(text, agent.keys, server)
  if (edited === text) return
  if (!sameValue(withoutEntry(read(agent, edited), agent.keys), withoutEntry(before, agent.keys))) {
    throw new Error(
      `${agent.path} is written in a way that only you can change. Copy the entry from "Manual setup".`,
    )
  }

  await mkdir(dirname(agent.path), { recursive: true })
  // The agent writes the file as well, some of them all the time.
  const isUnchanged = () => {
    try {
      return readFileSync(agent.path, 'utf8') === text
    } catch {
      return stored === null
    }
  }
  if (!(await writeWhole(agent.path, edited, { mayReplace: isUnchanged }))) {
    throw new Error(`${agent.path} was changed at the same moment. Try again.`)
  }
}

/** A copy without our entry, and without what was made only to hold it. */
function withoutEntry(content: unknown, [key, ...rest]: readonly string[]): unknown {
  if (!isRecord(content) || key === undefined || !Object.hasOwn(content, key)) return content
  const { [key]: inner, ...others } = content
  const left = rest.length > 0 ? withoutEntry(inner, rest) : undefined
  const isGone = left === undefined || (isRecord(left) && Object.keys(left).length === 0)
  return isGone ? others : ({ ...others, [key]: left } satisfies JsonObject)
}
