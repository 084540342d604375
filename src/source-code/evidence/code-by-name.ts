import { answerTo } from './look-up/answers'
import { NamedSymbols } from './look-up/named-symbols'
import { ProjectText } from './look-up/project-text'
import { written } from './look-up/written'

/** No name or path is longer. */
const longest = 500

/**
 * What somebody asks for who reads a project from outside, each after its place.
 *
 * @param names `get_table`, `Role.update`, `src/app.ts`, `src/app.ts:120-260`, `src/auth/`, or words in quotes: `"parseInt8"`
 * @param near the file that names them: of several, those that it imports or that stand nearest to it are meant
 */
export async function codeByName(root: string, names: readonly string[], near: string): Promise<string> {
  const symbols = await NamedSymbols.in(await ProjectText.of(root, near))
  return written(
    names.map((one) => answerTo(one.trim().slice(0, longest), symbols, near)),
    symbols,
  )
}
