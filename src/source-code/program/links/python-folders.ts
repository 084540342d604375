/** The places that a file adds to those where modules are looked for: `sys.path.append(os.path.join(ROOT, 'apps'))`. */
export function foldersAdded(source: string): string[] {
  return [...source.matchAll(/\bsys\.path\.(?:append|insert)\((?:\d+,\s*)?(.+)\)/g)].flatMap(
    ([, said = '']) => {
      const name = /^(?:str\()?(\w+)\)?$/.exec(said)?.[1]
      const value = name ? new RegExp(`^[ \\t]*${name}\\s*=(.+)`, 'm').exec(source)?.[1] : said
      const parts = [...(value ?? '').matchAll(/(['"])(.*?)\1/g)].map(([, , part]) => part)
      const place = parts.join('/').replace(/^\/+/, '')
      return /[\w-]/.test(place) ? [place] : []
    },
  )
}
