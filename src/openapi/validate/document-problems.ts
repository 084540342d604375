import type { JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { type ReferenceContext, referenceContext } from '../references/context'
import { resolveReference } from '../references/resolve-reference'
import type { ValidationIssue } from './issue'
import { pathItemIssues } from './path-parameters'
import { walkReferences } from './reference-issues'

/** What no schema can find: references that lead nowhere, path parameters that nobody declares. */
export interface DocumentProblem {
  message: string
  /** Where it stands, positions in lists included. */
  keys: readonly string[]
}

/** More help nobody. */
const mostProblems = 500

/** The problems of a finite document, in the order of their finding. Of one that was changed, only the new parts are read. */
export function* documentProblems(document: JsonObject): Steps<DocumentProblem[]> {
  const problems: DocumentProblem[] = []
  const issues = new Map<unknown, ValidationIssue | undefined>()
  const issueOf = (reference: unknown) => {
    if (!issues.has(reference)) {
      const resolution = resolveReference(reference, document)
      issues.set(reference, 'issue' in resolution ? resolution.issue : undefined)
    }
    return issues.get(reference)
  }
  for (const { value, context, keys } of partsOf(document, 'document', [])) {
    if (problems.length >= mostProblems) return problems
    if (referencesIn(value, context).some(issueOf)) {
      walkReferences(value, context, (reference, inner) => {
        const message = issueOf(reference)?.message
        if (message !== undefined) problems.push({ message, keys: [...keys, ...inner] })
      })
    }
    const [kind, template] = keys
    if (kind === 'paths' && template !== undefined) {
      for (const { message, path } of pathItemIssues(template, value, document))
        problems.push({ message, keys: path as string[] })
    }
    yield
  }
  return problems
}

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
