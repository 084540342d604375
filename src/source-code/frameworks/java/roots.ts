import type { Program } from '../../program/program'
import { buildModules, moduleAround } from './modules'

// Files beside the code tell a server below which path it has a program.

export interface Root {
  /** The module that is put there. */
  folder: string
  start: string
}

interface Said {
  /** The archive, where the file speaks of several. */
  archive?: string | undefined
  start: string
}

const attribute = (text: string, name: string) => new RegExp(`\\b${name}\\s*=\\s*"([^"]*)"`).exec(text)?.[1]
const element = (text: string, name: string) => new RegExp(`<${name}>\\s*([^<\\s]+)`).exec(text)?.[1]

/** `<webApplication location="shop.war" contextRoot="${root}"/>` and `<variable name="root" defaultValue="/shop"/>` */
function ofLiberty(text: string): Said[] {
  const variables = [...text.matchAll(/<variable\b[^>]*>/g)].map(([one]) => one)
  const filled = (said: string) =>
    said.replace(/\$\{([^}]+)\}/g, (whole, name) => {
      const variable = variables.find((one) => attribute(one, 'name') === name) ?? ''
      return attribute(variable, 'value') ?? attribute(variable, 'defaultValue') ?? whole
    })
  return [...text.matchAll(/<(?:webApplication|application)\b[^>]*>/g)].flatMap(([one]) => {
    const start = attribute(one, 'contextRoot') ?? attribute(one, 'context-root')
    return start === undefined ? [] : [{ archive: attribute(one, 'location'), start: filled(start) }]
  })
}

/** What one file says; others than these speak of something else. */
function saidIn(file: string, text: string): Said[] {
  // `<Set name="contextPath">/shop</Set>`, in a file of any name
  if (/\bWebAppContext"/.test(text)) {
    const start = /<Set\s+name="contextPath">\s*([^<\s]+)/.exec(text)?.[1]
    return start ? [{ start }] : []
  }
  if (/(?:^|\/)pom\.xml$/.test(file)) return partsOf(text, 'webModule', 'artifactId', 'contextRoot')
  if (/(?:^|\/)META-INF\/application\.xml$/.test(file)) return partsOf(text, 'web', 'web-uri', 'context-root')
  if (/(?:^|\/)server\.xml$/.test(file)) return ofLiberty(text)
  const start =
    /(?:web|weblogic|web-ext)\.xml$/.test(file) &&
    (element(text, 'context-root') ?? /<context-root\s+uri="([^"]+)"/.exec(text)?.[1])
  return start ? [{ start }] : []
}

/** Of several that go together, each has a place of its own. */
const partsOf = (text: string, part: string, name: string, place: string): Said[] =>
  text
    .split(`<${part}>`)
    .slice(1)
    .flatMap((one) => {
      const start = element(one, place)
      return start === undefined ? [] : [{ archive: element(one, name), start }]
    })

const found = new WeakMap<Program, readonly Root[]>()

export function rootsIn(program: Program): readonly Root[] {
  const known = found.get(program) ?? readRoots(program)
  found.set(program, known)
  return known
}

function readRoots(program: Program): Root[] {
  const modules = [...buildModules(program).values()]
  return [...program.settings].flatMap(([file, text]) =>
    file.includes('src/test/')
      ? []
      : saidIn(file, text).map(({ archive, start }): Root => {
          // `shop-web-1.2.war` is made by the module `shop-web`.
          const name = archive?.replace(/^.*\//, '').replace(/(?:-[\d.]+[\w.-]*)?\.war$/, '')
          const folder = modules.find((module) => module.name === name)?.folder
          return { folder: folder ?? moduleAround(program, file), start: start.replace(/^(?!\/)/, '/') }
        }),
  )
}
