import { type LoadOptions, load } from 'js-yaml'
import { errorText } from '../base/error-text'
import type { Steps } from '../base/steps'
import { readJson } from './read-json'
import { assertTree, maxDepth } from './tree-limits'
import { yamlDialect } from './yaml-dialect'

export interface SpecText {
  readonly text: string
  /** Shared by all who ask for the same text: read-only. Undefined when the text holds nothing but comments. */
  readonly document: unknown
}

const yamlOptions: LoadOptions & { maxDepth: number } = { schema: yamlDialect, maxDepth }

export function parseYaml(text: string): unknown {
  try {
    return load(text, yamlOptions) ?? undefined
  } catch (error) {
    // An excerpt of the text follows below the message: no notice has room for it.
    throw new Error(errorText(error).split('\n', 1)[0], { cause: error })
  }
}

/** Last asked for first: the text before and the text after an edit. */
let recent: SpecText[] = []

export function rememberSpec(spec: SpecText): SpecText {
  recent = [spec, ...recent.filter((other) => other !== spec)].slice(0, 2)
  return spec
}

export function recallSpec(text: string): SpecText | undefined {
  const spec = recent.find((each) => each.text === text)
  return spec && rememberSpec(spec)
}

/** Frees what was read of such texts. */
export function forgetSpecs(isGone: (text: string) => boolean): void {
  recent = recent.filter(({ text }) => !isGone(text))
}

const sources = new WeakMap<object, object>()

/** What was made of a document has its text: there stand the digits of its numbers. */
export function rememberSource<Made extends object>(made: Made, source: object): Made {
  if (made !== source) sources.set(made, sources.get(source) ?? source)
  return made
}

/** What a document was read from, if that was not long ago. */
export function textOfSpec(document: unknown): string | undefined {
  const source = (typeof document === 'object' && document && sources.get(document)) || document
  return recent.find((spec) => spec.document === source)?.text
}

export const readSpec = (text: string): SpecText => recallSpec(text) ?? rememberSpec(parseSpec(text))

/** The document of a JSON or YAML text. Read-only: everyone who asks for this text gets the same objects. */
export const parseSpecCached = (text: string): unknown => readSpec(text).document

/** The same; undefined where the text can't be read. */
export function readSpecTree(text: string): unknown {
  try {
    return parseSpecCached(text)
  } catch {
    return undefined
  }
}

/** For texts too long to be read as YAML here and now: fails when the text is not JSON. */
export function* readJsonSpec(text: string): Steps<SpecText> {
  return rememberSpec({ text, document: yield* readJson(text, maxDepth) })
}

/** Reads a text anew: objects of the caller's own. */
export function parseSpec(text: string): SpecText {
  let document: unknown
  try {
    document = JSON.parse(text)
  } catch {
    document = parseYaml(text)
  }
  assertTree(document, text.length)
  return { text, document }
}
