import { useEffect, useState } from 'react'
import { type JsonObject, textOf } from '../../../base/record'
import type { StdioPolicy } from '../../../bridge/services/stdio-policy'

/** What the host allows, with the file in which the user changes that. */
export type KnownPolicy = StdioPolicy & { path?: string }

const nothingAllowed: KnownPolicy = { enabled: false, allowCommands: [], allowEnv: [], allowCwdRoots: [] }

/** Which local programs may be started. Undefined until the host has said so, and in a browser tab. */
export function useStdioPolicy(): KnownPolicy | undefined {
  const [policy, setPolicy] = useState<KnownPolicy>()
  useEffect(() => {
    let isWanted = true
    window.stdioPolicyApi?.get().then(
      (answer) => isWanted && setPolicy(answer.success ? answer : nothingAllowed),
      () => isWanted && setPolicy(nothingAllowed),
    )
    return () => {
      isWanted = false
    }
  }, [])
  return policy
}

/** Whether the program of an MCP request may be started. */
export const isAllowedProgram = (policy: KnownPolicy | undefined, { command }: JsonObject): boolean =>
  policy?.enabled === true && policy.allowCommands.includes(textOf(command))
