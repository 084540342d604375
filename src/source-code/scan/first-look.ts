import type { FrameworkId } from '../../codescan/model/frameworks'
import { Callers } from '../callers/callers'
import { frameworksIn } from '../frameworks/frameworks'
import { mayTakeRouter } from '../frameworks/handed-routers'
import { type LanguageId, languageOf } from '../languages/languages'
import type { Program } from '../program/program'
import { signsIn } from '../sign-in/open-sign-ins'
import { isTestFile } from '../test-files'
import { importedBeside } from './imported-files'
import { isDescribedInComments } from './own-documents'
import type { ProjectTexts } from './project-texts'
import { Starts } from './starts'
import { mayAnswer, unreadIn } from './unread-routes'

/** What the texts of a project tell before any of them is read as code. */
interface FirstLook {
  /** The files that use each framework. */
  users: ReadonlyMap<FrameworkId, readonly string[]>
  /** The languages that speak of signing in somewhere. */
  signingIn: ReadonlySet<LanguageId>
  /** What makes routes that can't be read, and the first file that uses it. */
  makers: ReadonlyMap<string, string>
  /** Files that may get a router from elsewhere. */
  handed: readonly string[]
  /** Files that document operations in comments. */
  commented: readonly string[]
  callers: Callers
  starts: Starts
}

export function lookThrough(
  root: string,
  program: Program,
  { sources, beside, read }: ProjectTexts,
): FirstLook {
  const users = new Map<FrameworkId, string[]>()
  const signingIn = new Set<LanguageId>()
  const makers = new Map<string, string>()
  const handed: string[] = []
  const commented: string[] = []
  const callers = new Callers()
  const starts = new Starts(program)
  const noteMaker = (path: string, text: string) => {
    const maker = unreadIn(path, text)
    if (maker && !makers.has(maker)) makers.set(maker, path)
  }
  const addImported = (path: string, text: string) => {
    for (const one of importedBeside(root, path, text, (other) => program.has(other))) {
      program.add(one)
      addImported(one, read(one) ?? '')
    }
  }
  for (const text of program.settings.values()) callers.readSettings(text)
  for (const path of sources) {
    const text = read(path) ?? ''
    addImported(path, text)
    // Callers in folders beside the project may use the address of a proxy, which the scan does not see.
    if (!path.startsWith('../')) callers.read(path, text)
    if (mayTakeRouter(text)) handed.push(path)
    if (isDescribedInComments(text)) commented.push(path)
    program.index(path, text)
    starts.index(path, text)
    const language = languageOf(path)!.id
    if (!signingIn.has(language) && signsIn.test(text)) signingIn.add(language)
    noteMaker(path, text)
    for (const id of frameworksIn(path, text)) {
      const paths = users.get(id)
      if (paths) paths.push(path)
      else users.set(id, [path])
    }
  }
  for (const path of beside) if (mayAnswer(path) && !isTestFile(path)) noteMaker(path, read(path) ?? '')
  if (sources.some((path) => path.endsWith('.pb.gw.go'))) makers.delete('grpc-gateway')
  return { users, signingIn, makers, handed, commented, callers, starts }
}
