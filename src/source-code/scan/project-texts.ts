import { join } from 'node:path'
import { mayCall } from '../callers/callers'
import { frameworks } from '../frameworks/frameworks'
import { languageOf } from '../languages/languages'
import { within } from '../program/links/paths'
import { projectFiles } from '../project-files'
import { isSettingsFile } from '../settings-files'
import { isTestFile } from '../test-files'
import { textOfFile } from '../text-of-file'
import { modulesBeside } from './modules-beside'
import { isApiDocument } from './own-documents'
import { mayAnswer } from './unread-routes'

/** The files of a project that a scan reads, with those of modules beside it that it is built with. */
export interface ProjectTexts {
  /** The program adds those that only an import names. */
  sources: string[]
  settings: readonly string[]
  /** Those in other languages that may call the program, or answer requests. */
  beside: readonly string[]
  /** Documents of an API. */
  documents: readonly string[]
  /** One of those that are left out, if there are too many. */
  leftOut: string | undefined
  read(path: string): string | undefined
}

/** `types/book.d.ts` has types that handlers name; all of it is read only where one does. */
const declares = /^(?!(?:.*\/)?(?:tests?|__tests__|e2e|fixtures)\/).*\.d\.ts$/

/** Of what stands among pages, that is surely none: a folder `test` may be a part of an address. */
const isTried = /(?:^|\/)__(?:tests|mocks)__\/|\.(?:test|spec)\.\w+$/

const isWanted = (path: string) =>
  isSettingsFile(path) ||
  (languageOf(path) !== undefined &&
    (!isTestFile(path) ||
      declares.test(path) ||
      (frameworks.nextjs.places!.test(path) && !isTried.test(path))))

const mayTell = (path: string) => mayCall(path) || mayAnswer(path)

export async function textsOf(root: string): Promise<ProjectTexts> {
  const {
    paths,
    leftOut,
    beside: others,
  } = await projectFiles(root, isWanted, undefined, (path) => mayTell(path) || isApiDocument(path))
  const { parts, wholes } = modulesBeside(root, paths)
  for (const folder of [...parts, ...wholes]) {
    const isOwn = parts.includes(folder) ? isWanted : isSettingsFile
    const others = await projectFiles(join(root, folder), isOwn).catch(() => undefined)
    // What counts only at the top of a project doesn't there.
    paths.push(...(others?.paths ?? []).map((path) => within(folder, path)).filter(isOwn))
  }
  return {
    sources: paths.filter((path) => !isSettingsFile(path)),
    settings: paths.filter(isSettingsFile),
    beside: others.filter(mayTell),
    documents: [...paths, ...others].filter(isApiDocument),
    leftOut,
    read(path) {
      try {
        return textOfFile(join(root, path))
      } catch {
        return undefined // gone since the folder was listed
      }
    },
  }
}
