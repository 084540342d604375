/*
 * Turns an input into the one record that documentation is drawn from. The input is upgraded or
 * merely checked, then a generator reads its operations, builds the navigation tree and groups the
 * operations by it, and `inSteps` runs that generator to its result. Failures end in two ways: one
 * in the document or its operations gives a record with nothing but `error`, one in the navigation
 * tree costs only the tree and becomes a warning.
 */
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import { inSteps, type Steps } from '../../base/steps'
import type { OpenApiDocument } from '../../openapi/document'
import { buildDocsNavigationTree } from '../../openapi/navigation/build-docs-navigation-tree'
import type { NavigationNode } from '../../openapi/navigation/node'
import { upgradeWithGroups } from '../../openapi/reading/upgrade-with-groups'
import { groupOperations, type NavigationGroup } from './navigation-groups'
import { type ReferenceOperation, readOperations } from './operations'

/** One document as documentation is drawn from it. Its objects are the document's own: nobody may change them. */
export interface ApiReference {
  /**
   * Null exactly when `error` is set, so a check of either tells the two outcomes apart.
   */
  document: OpenApiDocument | null
  error: Error | null
  operations: ReferenceOperation[]
  navigationGroups: NavigationGroup[]
  tree: NavigationNode[]
  warnings: string[]
}

export interface LoadOptions {
  /** Also reads texts and older versions; without it the input must be a document object. */
  autoUpgrade?: boolean
  validateOptions?: Parameters<typeof upgradeWithGroups>[1]
}

/** Never rejects: a failure is the record's `error`, and everything else is empty then. */
export async function loadApiReference(
  input: unknown,
  { autoUpgrade = true, validateOptions }: LoadOptions = {},
): Promise<ApiReference> {
  try {
    const document = autoUpgrade ? await upgradeWithGroups(input, validateOptions) : asDocument(input)
    // Without this `await`, a rejection would pass the `catch` below and reach the caller.
    return await inSteps(describeDocument(document))
  } catch (error) {
    return failedReference(error)
  }
}

export const failedReference = (error: unknown): ApiReference => ({
  document: null,
  error: error instanceof Error ? error : new Error(String(error)),
  operations: [],
  navigationGroups: [],
  tree: [],
  warnings: [],
})

/**
 * Looks at `openapi` and `info` only and returns the same object, not a copy; the paths go on
 * unchecked.
 */
function asDocument(input: unknown): OpenApiDocument {
  if (isRecord(input) && typeof input.openapi === 'string' && isRecord(input.info)) return input
  throw new TypeError(
    'Without autoUpgrade, input must be an OpenAPI document object with openapi and info fields.',
  )
}

function* describeDocument(document: OpenApiDocument): Steps<ApiReference> {
  const operations = yield* readOperations(document)
  const navigation = yield* navigationOf(document)
  return {
    document,
    error: null,
    operations,
    navigationGroups: groupOperations(navigation.tree, operations),
    ...navigation,
  }
}

/**
 * Has its own `try`, so that a broken tree leaves the operations readable; they are then grouped
 * by an empty tree.
 */
function* navigationOf(document: OpenApiDocument): Steps<Pick<ApiReference, 'tree' | 'warnings'>> {
  try {
    const { root, warnings } = yield* buildDocsNavigationTree(document)
    return { tree: root.children ?? [], warnings }
  } catch (error) {
    return { tree: [], warnings: [`Navigation is unavailable: ${errorText(error)}`] }
  }
}
