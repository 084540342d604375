import type { JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { type ReferenceContext, referenceContext } from '../references/context'
import { type Resolution, resolveReference } from '../references/resolve-reference'
import { detectVersion } from '../version'
import { clashesIn } from './clashes'
import { forbiddenInSchemas } from './forbidden-schemas'
import type { ValidationIssue } from './issue'
import { pathItemIssues } from './path-parameters'
import { walkReferences } from './reference-issues'

/** What no schema can find: references that lead nowhere, names that are taken, defaults of another type. */
export interface DocumentProblem {
  message: string
  /** Where it stands, positions in lists included. */
  keys: readonly string[]
  /** A reference to another file, of which the document itself knows nothing. */
  outside?: string
}

/** More help nobody. */
const mostProblems = 500

/** The problems of a finite document, in the order of their finding. Of one that was changed, only the new parts are read. */
export function* documentProblems(document: JsonObject): Steps<DocumentProblem[]> {
  const problems: DocumentProblem[] = []
  const issues = new Map<unknown, Omit<DocumentProblem, 'keys'> | undefined>()
  const issueOf = (reference: unknown) => {
    if (!issues.has(reference)) {
      const resolution = resolveReference(reference, document)
      issues.set(reference, 'issue' in resolution ? problemOf(resolution) : undefined)
    }
    return issues.get(reference)
  }
  const note = ({ message, path = [] }: ValidationIssue, outer: string[] = []) =>
    problems.push({ message, keys: [...outer, ...path] })
  const isOlder = /^(2|3\.0)/.test(detectVersion(document) ?? '')
  const clashes = clashesIn(document)
  for (const issue of clashes.ofDocument()) note(issue)
  for (const { value, context, keys } of partsOf(document, 'document', [])) {
    if (problems.length >= mostProblems) return problems
    if (referencesIn(value, context).some(issueOf)) {
      walkReferences(value, context, (reference, inner) => {
        const issue = issueOf(reference)
        if (issue) problems.push({ ...issue, keys: [...keys, ...inner] })
      })
    }
    for (const issue of forbiddenInSchemas(value, context)) if (isOlder || !issue.isOlder) note(issue, keys)
    const [kind, template] = keys
    if (template !== undefined && (kind === 'paths' || kind === 'webhooks')) {
      if (kind === 'paths') for (const issue of pathItemIssues(template, value, document)) note(issue)
      for (const issue of clashes.ofPathItem(kind, template, value)) note(issue)
    }
    yield
  }
  return problems
}

const problemOf = ({ issue: { message, code }, reference }: Extract<Resolution, { issue: unknown }>) => ({
  message,
  ...(code === 'EXTERNAL_REFERENCE_NOT_FOUND' && { outside: reference }),
})

interface Part {
  value: JsonObject
  context: ReferenceContext
  keys: string[]
}

/** Path items, components and the like: an edit makes one of them anew, and shares the others. */
function* partsOf(value: JsonObject, context: ReferenceContext, keys: string[]): Generator<Part> {
  const isCut = keys.length === 0 || keys.length < (keys[0] === 'components' ? 3 : 2)
  if (!isCut || Object.hasOwn(value, '$ref')) return yield { value, context, keys }
  for (const [key, member] of Object.entries(value)) {
    const inner = referenceContext(context, key, member)
    if (typeof member === 'object' && member !== null && inner !== 'literal')
      yield* partsOf(member as JsonObject, inner, [...keys, key])
  }
}

const known = new WeakMap<object, readonly unknown[]>()

function referencesIn(part: object, context: ReferenceContext): readonly unknown[] {
  const before = known.get(part)
  if (before) return before
  const found = new Set<unknown>()
  walkReferences(part, context, (reference) => found.add(reference))
  const references = [...found]
  known.set(part, references)
  return references
}

export const isSameProblem = (a: DocumentProblem, b: DocumentProblem | undefined): boolean =>
  a.message === b?.message && a.keys.join('\n') === b.keys.join('\n')
