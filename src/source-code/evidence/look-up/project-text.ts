import { join } from 'node:path'
import { publicSource } from '../../../openapi/secrets/public-source'
import { isSecretFile } from '../../../openapi/secrets/secret-file'
import { languageOf } from '../../languages/languages'
import { sharedFolders } from '../../program/links/paths'
import { projectFiles } from '../../project-files'
import { textOfFile } from '../../text-of-file'

/** Schemas also stand in data, forms in pages, and some programs have parts in languages that are not scanned. */
const isOther =
  /\.(?:avsc|cfg|conf|cshtml|csproj|ejs|ftl|gql|gradle|graphql|groovy|hbs|html|ini|jinja2?|json5?|jsp|kts?|mustache|prisma|properties|props|proto|pug|razor|scala|sql|svelte|tera|thrift|toml|twig|vue|wsdl|xml|xsd|ya?ml)$|(?:^|\/)(?:requirements(?:[\w-]*|\/[\w.-]+)\.(?:in|txt)|Dockerfile|Makefile|Pipfile|Procfile|\.env\.(?:example|sample|template))$/i

/** Nothing is defined there, but it may say what no code does. What was once changed isn't worth a look. */
export const isDocumentation = (path: string): boolean =>
  /(?:^|\/)(?!change|history|news|release)[^/]*\.(?:adoc|asciidoc|mdx?|rst)$/i.test(path)

/** What tools wrote down of packages. */
const isLock =
  /(?:^|\/)(?:package-lock|npm-shrinkwrap|composer-lock|pnpm-lock|packages\.lock|project\.assets)\.\w+$/
/** More characters than these are no program that a question is about. */
const mostRead = 300_000_000

/** The files of a project that may be shown to others, each read once. */
export class ProjectText {
  readonly #texts = new Map<string, string>()
  readonly #shown = new Map<string, readonly string[]>()
  #read = 0

  private constructor(
    private readonly root: string,
    /** The nearest to where somebody asks come first. */
    readonly paths: readonly string[],
  ) {}

  static async of(root: string, near: string): Promise<ProjectText> {
    const isShown = (path: string) =>
      (languageOf(path) !== undefined || isOther.test(path) || isDocumentation(path)) &&
      !isSecretFile(path) &&
      !isLock.test(path)
    const { paths } = await projectFiles(root, isShown)
    const shared = new Map(paths.map((path) => [path, sharedFolders(path, near)]))
    return new ProjectText(
      root,
      [...shared].toSorted(([, one], [, other]) => other - one).map(([path]) => path),
    )
  }

  /** As it is written: to look for something, never to be shown. */
  text(path: string): string {
    const known = this.#texts.get(path)
    if (known !== undefined) return known
    let text = ''
    try {
      if (this.#read < mostRead) text = textOfFile(join(this.root, path))
    } catch {
      // Gone since the folder was listed.
    }
    this.#read += text.length
    this.#texts.set(path, text)
    return text
  }

  /** Its lines as others may read them. */
  lines(path: string): readonly string[] {
    const known = this.#shown.get(path)
    if (known) return known
    const lines = publicSource(this.text(path), path).split('\n')
    this.#shown.set(path, lines)
    return lines
  }
}
