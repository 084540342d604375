import { folderOf } from '../../program/links/paths'
import type { ProjectText } from './project-text'
import type { Range } from './shortened'

/** `src/app.ts`, `app.ts:120-260`, `…/app.ts#L12` */
const place = /^(?:(?:…|\.{1,3})?\/)?(.*?)(?:(?::|#)L?(\d+)(?:[ \t]*[-–:][ \t]*L?(\d+))?)?$/
/** Somebody who names a single line wants to see what stands around it. */
const around = 40
const mostNames = 200

export interface AskedFile extends Range {
  /** Others that are called so. */
  others: string[]
}

/** The file that is meant, or some of its lines; a path may lack its first folders. */
export function askedFile(asked: string, files: ProjectText): AskedFile | undefined {
  const [, name = '', from, to] = place.exec(asked)!
  // `Pipfile` is one only as it is written: a type may be called so, too.
  const spelled = (path: string) => (/[/.]/.test(name) ? path.toLowerCase() : path)
  const [path, ...others] = files.paths
    .filter((one) => `/${spelled(one)}`.endsWith(`/${spelled(name)}`))
    .toSorted((one, other) => Number(other === name) - Number(one === name))
  if (!path) return undefined
  const { length } = files.lines(path)
  const within = (line: number) => Math.min(Math.max(line, 1), length)
  if (!from) return { path, line: 1, lastLine: length, others }
  const [first, last] = to ? [Number(from), Number(to)] : [Number(from) - around, Number(from) + around]
  const [line, lastLine] = [within(Math.min(first, last)), within(Math.max(first, last))]
  return { path, line, lastLine, others, ...(to && { isExact: true }) }
}

/** The names of the files in a folder, of large ones below it how many there are. */
export function askedFolder(asked: string, paths: readonly string[]): string | undefined {
  const name = asked.replace(/^(?:…|\.{1,3})?\/|^\.$|\/+$/g, '')
  if (name && !asked.includes('/')) return undefined
  const [found] = paths.filter((one) => `/${folderOf(one)}/`.includes(`/${name}/`) || !name)
  if (found === undefined) return undefined
  const folder = name ? found.slice(0, `/${found}`.indexOf(`/${name}/`) + name.length + 1) : ''
  const inside = paths.filter((one) => one.startsWith(folder)).map((one) => one.slice(folder.length))
  return `--- ${folder || 'the project'}: ${inside.length} files ---\n${namesOf(inside).join('\n')}`
}

function namesOf(paths: readonly string[]): string[] {
  if (paths.length <= mostNames) return paths.toSorted()
  const depths = paths.map((one) => one.split('/').length)
  // As deep as there is room for
  let names: string[] = []
  for (let depth = 1; depth < Math.max(...depths); depth++) {
    const counts = new Map<string, number>()
    for (const path of paths) {
      const parts = path.split('/')
      const key = parts.length <= depth ? path : `${parts.slice(0, depth).join('/')}/`
      counts.set(key, (counts.get(key) ?? 0) + 1)
    }
    if (names.length > 0 && counts.size > mostNames) break
    names = [...counts].map(([key, count]) => (key.endsWith('/') ? `${key} (${count} files)` : key))
  }
  return [...names.toSorted().slice(0, mostNames), ...(names.length > mostNames ? ['…'] : [])]
}
