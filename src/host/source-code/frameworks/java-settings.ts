import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import type { Program } from '../program/program'
import { hole } from '../program/values'

const isFile = /(?:^|\/)application\.(?:properties|ya?ml)$/
/** What holds for one way of running it is asked after what holds for all. */
const isProfile = /(?:^|\/)application-(?!\w*test)\w+\.(?:properties|ya?ml)$/i

/** The folder of the program that a file of settings belongs to. */
const homeOf = (path: string) => path.replace(/(?:^|\/)(?:src\/main\/resources\/|config\/)?[^/]*$/, '')
const isWithin = (path: string, folder: string) => !folder || path.startsWith(`${folder}/`)

/**
 * What the settings of a program in Java say under a name such as `server.servlet.context-path`.
 * @param near a file of that program: its neighbours have settings of their own
 */
export function settingNamed({ settings }: Program, name: string, near = ''): string | undefined {
  const all = [isFile, isProfile].flatMap((kind) => [...settings].filter(([path]) => kind.test(path)))
  const own = near ? all.filter(([path]) => isWithin(near, homeOf(path))) : []
  for (const [path, text] of own.length > 0 ? own : all) {
    const found = path.endsWith('.properties')
      ? text
          .split('\n')
          .map((line) => /^\s*([^#!\s=:]+)\s*[=:]\s*(.*?)\s*$/.exec(line))
          .find((line) => line?.[1] !== undefined && plain(line[1]) === plain(name))?.[2]
      : within(tryYaml(text), name)
    if (found !== undefined) return found
  }
  return undefined
}

/** `context-path`, `contextPath` and `context_path` are one name. */
const plain = (name: string) => name.replace(/[-_]/g, '').toLowerCase()

/** Names may stand in each other, or be written in one with dots. */
function within(settings: unknown, name: string): string | undefined {
  for (const [key, value] of Object.entries(recordOf(settings))) {
    if (plain(key) === plain(name)) return isRecord(value) ? undefined : String(value)
    const start = name.split('.').slice(0, key.split('.').length).join('.')
    const found =
      start !== name && plain(start) === plain(key) ? within(value, name.slice(start.length + 1)) : undefined
    if (found !== undefined) return found
  }
  return undefined
}

function tryYaml(text: string): unknown {
  try {
    // Only the first document holds for all profiles.
    const first = text.split(/^---\s*$/m).find((part) => part.trim()) ?? ''
    // What the build fills in, `@project.version@`, is no YAML before that.
    return load(first.replace(/@([\w.-]+)@/g, '$1'))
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
