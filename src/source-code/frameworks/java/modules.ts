import { builtOf, type Part, partAround } from '../../program/links/parts'
import { folderOf, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Program } from '../../program/program'
import { tellingFiles } from './telling-files'

// A program in Java is mostly built of several modules: one starts it, and others hold what it answers.

export interface BuildModule extends Part {
  folder: string
  name?: string | undefined
}

const isBuild =
  /^(?!(?:.*\/)?(?:tests?|integration-tests?|examples?|samples?|demos?)\/).*?(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/

/** `<dependencyManagement>` names what may be needed, and tests need more than the program. */
const unneeded =
  /<(dependencyManagement|build|profiles|exclusions|parent)>[\s\S]*?<\/\1>|<dependency>(?:(?!<\/dependency>)[\s\S])*<scope>test<\/scope>[\s\S]*?<\/dependency>/g

export function nameInMaven(pom: string): string | undefined {
  return /<artifactId>\s*([^<\s]+)/.exec(pom.replace(unneeded, '').replace(/<dependencies>[\s\S]*/, ''))?.[1]
}

export const neededInMaven = (pom: string): string[] =>
  [...pom.replace(unneeded, '').matchAll(/<dependency>[\s\S]*?<artifactId>\s*([^<\s]+)/g)].map(
    ([, name]) => name!,
  )

/** A module of Maven has the dependencies of its parent, too. */
const parentInMaven = (pom: string): string | undefined =>
  /<parent>(?:(?!<\/parent>)[\s\S])*?<artifactId>\s*([^<\s]+)/.exec(pom)?.[1]

/** `implementation project(':shop:web')`, `api(projects.shop.userApi)` */
export const neededInGradle = (script: string): string[] =>
  [
    ...script.matchAll(
      /\b(?!test)\w+[ (]+(?:project\(\s*(?:path\s*[:=]\s*)?['"]:?([\w:.-]+)['"]|projects\.([\w.]+))/g,
    ),
  ].map(([, path, accessor]) =>
    path ? path.replaceAll(':', '/') : accessor!.replaceAll('.', '/').replace(/[A-Z]/g, '-$&').toLowerCase(),
  )

const known = new WeakMap<Program, ReadonlyMap<string, BuildModule>>()

/** All modules that are built in a project, by their folders. */
export function buildModules(program: Program): ReadonlyMap<string, BuildModule> {
  const before = known.get(program)
  if (before) return before
  const builds = [...program.settings].filter(([path]) => isBuild.test(path))
  const folders = new Map<string, string>()
  const named = new Map<string, string>()
  for (const [path, text] of builds) {
    const folder = folderOf(path)
    const name = path.endsWith('.xml') ? nameInMaven(text) : folder
    if (name === undefined) continue
    folders.set(name, folder)
    named.set(folder, name)
  }
  // Gradle may say where a module stands in a way of its own; mostly its folder ends with its name.
  const folderNamed = (name: string) =>
    folders.get(name) ?? [...folders.values()].find((folder) => `/${folder}`.endsWith(`/${name}`))
  const poms = new Map(
    builds.flatMap(([path, text]) => (path.endsWith('.xml') ? [[folderOf(path), text]] : [])),
  )
  const inherited = (pom: string, depth = 0): string[] => {
    const parent = parentInMaven(pom)
    const above = parent === undefined ? undefined : poms.get(folders.get(parent) ?? '\n')
    const own = neededInMaven(pom)
    return above === undefined || depth > 5 ? own : [...own, ...inherited(above, depth + 1)]
  }
  const modules = new Map<string, BuildModule>()
  for (const [path, text] of builds) {
    const folder = folderOf(path)
    const names = path.endsWith('.xml') ? inherited(text) : neededInGradle(text)
    const needs = names.flatMap((name) => folderNamed(name) ?? []).filter((one) => one !== folder)
    modules.set(folder, {
      folder,
      name: named.get(folder),
      needs: new Set([...(modules.get(folder)?.needs ?? []), ...needs]),
    })
  }
  known.set(program, modules)
  return modules
}

/** The folder of the module that a file belongs to. */
export const moduleAround = (program: Program, path: string): string =>
  partAround(buildModules(program), path)

/** What is found once for each module: others may end up in another program. */
export function onceAround<Thing>(
  find: (tracer: Tracing, file: string) => Thing,
): (tracer: Tracing, file: string) => Thing {
  const found = once((): Map<string, Thing> => new Map())
  return (tracer, file) => {
    const [known, module] = [found(tracer), moduleAround(tracer.program, file)]
    if (!known.has(module)) known.set(module, find(tracer, file))
    return known.get(module)!
  }
}

/** The builds of these frameworks make a program that starts by itself. */
const buildsProgram =
  /quarkus-maven-plugin|\bio\.quarkus['"]|micronaut-maven-plugin|\bio\.micronaut\.application\b/

/** A program says where it listens; its build may have the rest from a parent. */
const listens = /^quarkus\.http\.port\b/m

const starts = /@SpringBootApplication\b|\bSpringApplication\.run\(/

/** `src/main/java/shop/UsersApplication.java` */
export const startsItself = (program: Program, folder: string): boolean =>
  program.paths.some(
    (path) => path.startsWith(within(folder, 'src/main/')) && /Application\.java$/.test(path),
  ) ||
  tellingFiles(program).some(
    ([path, text]) => path.startsWith(within(folder, 'src/main/')) && starts.test(text),
  ) ||
  ['pom.xml', 'build.gradle', 'build.gradle.kts'].some((name) =>
    buildsProgram.test(program.settings.get(within(folder, name)) ?? ''),
  ) ||
  listens.test(program.settings.get(within(folder, 'src/main/resources/application.properties')) ?? '')

const together = new WeakMap<Program, Map<string, boolean>>()

/** Whether two files may end up in one program: of those that are built of other modules, none has both. */
export function goTogether(program: Program, one: string, other: string): boolean {
  const known = together.get(program) ?? new Map<string, boolean>()
  together.set(program, known)
  const [own, another] = [moduleAround(program, one), moduleAround(program, other)]
  const key = `${own}\n${another}`
  const before = known.get(key)
  if (before !== undefined) return before
  const modules = buildModules(program)
  // Maven names all that goes together, other builds may do it in a way of their own.
  const isTold = (part: string) =>
    program.settings.has(within(part, 'pom.xml')) ||
    [...modules].some(([folder, { needs }]) => (folder === part && needs.size > 0) || needs.has(part))
  const areLinked =
    [...modules.values()].some(({ needs }) => needs.size > 0) && isTold(own) && isTold(another)
  // Whatever one archive has beside it: a part that starts by itself has what it is built of, and Maven names all that.
  const isMaven = (part: string) => program.settings.has(within(part, 'pom.xml'))
  const areApart =
    isMaven(own) &&
    isMaven(another) &&
    (startsItself(program, own) || startsItself(program, another)) &&
    !builtOf(modules, own).has(another) &&
    !builtOf(modules, another).has(own)
  // What stands beside the modules of a project is for all of them.
  const isAround = (part: string, of: string) =>
    of.startsWith(within(part, '')) &&
    /<modules>/.test(program.settings.get(within(part, 'pom.xml')) ?? '') &&
    !program.paths.some((path) => path.startsWith(within(part, 'src/main/')))
  const areBuiltIn = areLinked
    ? isAround(own, another) ||
      isAround(another, own) ||
      (!areApart &&
        [...modules.keys()].some((folder) => {
          const all = builtOf(modules, folder)
          return all.has(own) && all.has(another)
        }))
    : own === another || !startsItself(program, own) || !startsItself(program, another)
  known.set(key, areBuiltIn)
  return areBuiltIn
}

const programs = new WeakMap<Program, Map<string, ReadonlySet<string>>>()

/** What the program has that a part of a project runs in: of several, the one that is built of most. */
function programAround(program: Program, own: string): ReadonlySet<string> {
  const known = programs.get(program) ?? new Map<string, ReadonlySet<string>>()
  programs.set(program, known)
  const before = known.get(own)
  if (before) return before
  const modules = buildModules(program)
  // Maven names all that goes together, other builds may do it in a way of their own.
  const isStart = (part: string) =>
    program.settings.has(within(part, 'pom.xml')) && startsItself(program, part)
  const wholes = (isStart(own) ? [own] : [...modules.keys()].filter(isStart))
    .map((part) => builtOf(modules, part))
    .filter((parts) => parts.has(own))
    .sort((one, other) => other.size - one.size)
  const found = wholes[0] ?? new Set<string>()
  known.set(own, found)
  return found
}

/** Whether what stands in one file holds for another one, where that runs. */
export function holdsFor(program: Program, file: string, other: string): boolean {
  const whole = programAround(program, moduleAround(program, other))
  return goTogether(program, file, other) && (whole.size === 0 || whole.has(moduleAround(program, file)))
}

/**
 * Whether a part of a project is no part of another one that we know: it is put into a server by itself, or it is built by
 * Maven, which names all that goes together. Where its neighbours stand says nothing of it.
 */
export function standsAlone(program: Program, path: string): boolean {
  const folder = moduleAround(program, path)
  const own = within(folder, '')
  const areLinked = [...buildModules(program).values()].some(({ needs }) => needs.size > 0)
  if (areLinked && program.settings.has(`${own}pom.xml`)) return true
  return [...program.settings.keys()].some((file) => file.startsWith(own) && /(?:^|\/)web\.xml$/.test(file))
}
