import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { goTogether, onceAround } from './modules'
import { tellingFiles } from './telling-files'

// Which packages a program is built with, and what its code says of them in few words.

/** `<!-- don't use spring-boot-starter-data-rest here -->` */
const comments = /<!--[\s\S]*?-->|^[ \t]*\/\/.*$/gm
export const withoutComments = (build: string): string => build.replace(comments, '')

/** What a build of Maven says of versions and other modules is no dependency, and tests need more than the program. */
const besideNeeds =
  /<(modules|properties|dependencyManagement)>[\s\S]*?<\/\1>|<dependency>(?:(?!<\/dependency>)[\s\S])*<scope>test<\/scope>[\s\S]*?<\/dependency>|^[ \t]*test\w*[ (].*$/gm

const builds = once(({ program }: Tracing): readonly [path: string, text: string][] =>
  [...program.settings].flatMap(([path, text]): [string, string][] =>
    /(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/.test(path)
      ? [[path, withoutComments(text).replace(besideNeeds, '')]]
      : [],
  ),
)

/** Whether the build of a file's program names such a package. */
export const isBuiltWith = (words: RegExp): ((tracer: Tracing, file: string) => boolean) =>
  onceAround((tracer, file) =>
    builds(tracer).some(([path, text]) => goTogether(tracer.program, path, file) && words.test(text)),
  )

/** The first match of it in what the program of a file says. */
export const saidInCode = (words: RegExp): ((tracer: Tracing, file: string) => RegExpExecArray | undefined) =>
  onceAround((tracer, file) => {
    for (const [path, text] of tellingFiles(tracer.program)) {
      const found = goTogether(tracer.program, path, file) ? words.exec(text) : null
      if (found) return found
    }
    return undefined
  })

/** The files with code that says so. */
export const filesSaying = (tracer: Tracing, words: RegExp): string[] =>
  tellingFiles(tracer.program).flatMap(([path, text]) =>
    path.endsWith('.java') && words.test(text) ? [path] : [],
  )
