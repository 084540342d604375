import { folderOf, foldersAbove, joined, within } from './paths'

// What Nuxt and Nitro make known to the files of a server, without an import or a setting of the compiler.

interface Files {
  readonly paths: readonly string[]
  has(path: string): boolean
  excerpt(path: string, line: number, lastLine: number): string
}

const settings = ['nuxt.config', 'nitro.config'].flatMap((name) =>
  ['ts', 'js', 'mjs'].map((ending) => `${name}.${ending}`),
)

/** The folder of the project of Nuxt or Nitro that a file belongs to. */
export const nuxtFolder = (program: Files, path: string): string | undefined =>
  [...foldersAbove(path)].find((folder) => settings.some((name) => program.has(within(folder, name))))

/** Files whose exports all others can name. */
export const isShared = (path: string): boolean =>
  /(?:^|\/)(?:server\/utils|shared\/(?:utils|types))\/.+\.ts$/.test(path)

export const exportedNames =
  /^export\s+(?:default\s+)?(?:async\s+)?(?:const|let|function\*?|class|type|interface|enum)\s+(\w+)/gm

interface Folder {
  name: string
  folder: string
}

/** `#shared/money`, and what `alias: { '#db': fileURLToPath(new URL('./server/database', import.meta.url)) }` names. */
export function nuxtAliases(program: Files): Folder[] {
  return program.paths
    .filter((path) => settings.includes(path.slice(path.lastIndexOf('/') + 1)))
    .flatMap((path) => {
      const home = folderOf(path)
      const usual = ['shared', 'server'].map((name) => ({ name: `#${name}`, folder: within(home, name) }))
      const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
      const [, said = ''] = /\balias\s*:\s*\{([^}]*)\}/.exec(source) ?? []
      const own = [...said.matchAll(/['"]?([#~@$]?[\w-]+)['"]?\s*:[^'"]*['"](\.[^'"]*)['"]/g)].flatMap(
        ([, name = '', target = '']) => {
          const folder = joined(home, target.replace(/\/$/, ''))
          return folder === undefined ? [] : [{ name, folder }]
        },
      )
      return [...own, ...usual]
    })
}
