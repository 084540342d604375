import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import type { Program } from '../program/program'
import { hole } from '../program/values'

const isFile = /(?:^|\/)application\.(?:properties|ya?ml)$/

/** What the settings of a program in Java say under a name such as `server.servlet.context-path`. */
export function settingNamed({ settings }: Program, name: string): string | undefined {
  for (const [path, text] of settings) {
    if (!isFile.test(path)) continue
    const found = path.endsWith('.properties')
      ? text
          .split('\n')
          .map((line) => /^\s*([^#!\s=:]+)\s*[=:]\s*(.*?)\s*$/.exec(line))
          .find((line) => line?.[1] === name)?.[2]
      : within(tryYaml(text), name)
    if (found !== undefined) return found
  }
  return undefined
}

/** Names may stand in each other, or be written in one with dots. */
function within(settings: unknown, name: string): string | undefined {
  for (const [key, value] of Object.entries(recordOf(settings))) {
    if (key === name) return isRecord(value) ? undefined : String(value)
    const found = name.startsWith(`${key}.`) ? within(value, name.slice(key.length + 1)) : undefined
    if (found !== undefined) return found
  }
  return undefined
}

function tryYaml(text: string): unknown {
  try {
    // Only the first document holds for all profiles.
    return load(text.split(/^---\s*$/m).find((part) => part.trim()) ?? '')
  } catch {
    return undefined // somebody is writing it
  }
}

/** `${api.base:/api}/users` */
export const withSettings = (program: Program, path: string): string =>
  path.replace(/\$\{([^:}]+)(?::([^}]*))?\}/g, (_, name: string, usual: string | undefined) => {
    const said = settingNamed(program, name)
    return said === undefined ? (usual ?? hole(name)) : withSettings(program, said)
  })
