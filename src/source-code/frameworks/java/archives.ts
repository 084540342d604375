import { builtOf } from '../../program/links/parts'
import { foldersAbove, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import type { Program } from '../../program/program'
import { hasHole, type Module } from '../../program/values'
import type { Deployment } from '../framework'
import { buildModules, moduleAround } from './modules'
import { rootsIn } from './roots'
import { contextPath } from './servlets'
import { withSettings } from './settings'

// A program that is put into a server as an archive, and says nothing of its place, mostly stands below its own name.

const isArchive = /<packaging>\s*war\s*<|\b(?:plugin:\s*|id[\s(]+)['"]war['"]|^[ \t]*war\s*$/m
/** Such a program starts a server itself, and needn't be deployed as an archive. */
const startsServer = /spring-boot|quarkus|micronaut|dropwizard/

/** `<deployable><artifactId>shop</artifactId>…<context>/shop</context>`, for a server that the build starts. */
function placeInBuild({ settings }: Program, name: string): string | undefined {
  for (const [path, text] of settings) {
    if (!path.endsWith('pom.xml')) continue
    for (const one of text.split('<deployable>').slice(1)) {
      const [deployable] = one.split('</deployable>', 1)
      const context = /<context>\s*([^<\s]*)/.exec(deployable!)?.[1]
      if (context !== undefined && /<artifactId>\s*([^<\s]+)/.exec(deployable!)?.[1] === name) return context
    }
  }
  return undefined
}

/** How a server that the build starts for its developers has it. */
const ofOwnServer =
  /<(?:artifactId>(?:jetty|tomcat\d?)-maven-plugin<)[\s\S]*?<(?:contextPath|path)>\s*(\/[^<\s]*)/

/** What the build calls the archive; one that is named after its version gets another name where it is put. */
function nameIn(program: Program, folder: string, build: string, name: string): string | undefined {
  // `task listenerJar(type: Jar) { archiveBaseName = "listener" }` packs something else.
  const ofProgram = build.replace(/^.*\b[Jj]ar\b[^{\n]*\{[^{}]*\}/gm, '')
  const said =
    /<(?:finalName|warName)>\s*([^<\s]+)/.exec(build)?.[1] ??
    /\barchive(?:Base|File)?Name\s*=\s*['"]([^'"]+)/.exec(ofProgram)?.[1]
  const own = said?.replace(/\$\{(?:project\.|pom\.)?(?:artifactId|name)\}/g, name).replace(/\.war$/, '')
  const filled = own === undefined ? '${' : withSettings(program, own, within(folder, 'pom.xml'))
  return /\$|\d\.\d/.test(filled) || hasHole(filled) ? undefined : filled
}

/** A program of several archives has each below its name. */
const isPacked = ({ settings }: Program, name: string): boolean =>
  [...settings].some(
    ([path, text]) =>
      path.endsWith('pom.xml') &&
      /<packaging>\s*ear\s*</.test(text) &&
      text
        .split('<dependency>')
        .some((one) => one.includes(`<artifactId>${name}<`) && /<type>\s*war\s*</.test(one)),
  )

/** One of this name stands below nothing. */
const startOf = (place: string) => (/^(?:\/?|ROOT)$/.test(place) ? '' : place.replace(/^(?!\/)/, '/'))

interface Archive {
  start: string
  /** The folders of the module that it is made of, and of all that this needs. */
  folders: ReadonlySet<string>
}

const known = new WeakMap<Program, readonly Archive[]>()

function archivesIn(program: Program): readonly Archive[] {
  const before = known.get(program)
  if (before) return before
  const textOf = (folder: string, file: string) => program.settings.get(within(folder, file)) ?? ''
  const archives = [...buildModules(program).values()].flatMap(({ folder, name = '' }) => {
    const build = ['pom.xml', 'build.gradle', 'build.gradle.kts']
      .map((file) => textOf(folder, file))
      .join('\n')
    const above = [...foldersAbove(`${folder}/`)].map((one) => textOf(one, 'pom.xml'))
    if (!isArchive.test(build) || startsServer.test(build + above.join('\n'))) return []
    const own = name.slice(name.lastIndexOf('/') + 1)
    const place =
      placeInBuild(program, own) ??
      ofOwnServer.exec(build)?.[1] ??
      nameIn(program, folder, build, own) ??
      (isPacked(program, own) ? own : '')
    return [{ start: startOf(place), folders: builtOf(buildModules(program), folder) }]
  })
  known.set(program, archives)
  return archives
}

/** Where the archive stands that a file is built into, unless the program says so. */
export function archivePlace(
  tracer: Tracing,
  module: Module,
  { deployed, contexts }: Deployment,
): string | undefined {
  const archives = archivesIn(tracer.program)
  if (contextPath(tracer, module) !== undefined) return undefined
  // Where there are several programs, nothing says which of them is meant.
  if (archives.length === 0) return contexts.size === 1 ? [...contexts][0] : undefined
  const own = moduleAround(tracer.program, module.path)
  const isFirst = ({ folders: [first] }: Archive) => first === own
  const start = (archives.find(isFirst) ?? archives.find(({ folders }) => folders.has(own)))?.start
  if (!start || archives.length > 1) return start
  // The only one may get another name there, or a place that is told apart from it.
  const told = new Set(rootsIn(tracer.program).map(({ start }) => start))
  const [place, ...others] = told.size > 0 ? told : deployed
  return place !== undefined && others.length === 0 ? startOf(place) : start
}
