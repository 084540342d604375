import type { Tracing } from '../../program/natives'

// Settings name loaders of the program's own by a type, `type: extra`, and put a path before whatever these find.

/** The folders of controllers that such a loader hands on to others, `$loader->load('@ShopBundle/Api/', 'annotation')`. */
export function foldersOfLoader({ program }: Tracing, type: string): string[] {
  const said = `(['"])${type.replace(/\W/g, '\\$&')}`
  const supports = new RegExp(`${said}\\1\\s*===?\\s*\\$type\\b|\\$type\\s*===?\\s*${said}\\2`)
  const found = program.paths.flatMap((path) => {
    const source = /Loader\w*\.php$/.test(path) ? program.excerpt(path, 1, Number.POSITIVE_INFINITY) : ''
    if (!supports.test(source)) return []
    const names = Array.from(source.matchAll(/(['"])(@\w+\/[^'"]+)\1/g), ([, , name]) => name!)
    // One that goes through all bundles reads the same folder of each.
    return /\bforeach\b/.test(source) ? names.map((name) => name.replace(/^@\w+\//, '')) : names
  })
  return [...new Set(found)]
}
