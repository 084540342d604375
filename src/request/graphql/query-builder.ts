import { createStore, type StoreApi } from 'zustand'
import { type GeneratedOperation, generateGraphqlOperation } from '../model/graphql/generate-operation'
import { type GraphqlBody, isJsonObject } from '../model/graphql/graphql-body'
import type { QueryPath } from '../model/graphql/query-path'
import { ancestorsOf, emptyStructure, type QueryStructure } from '../model/graphql/query-structure'
import {
  type GraphqlSchemaIndex,
  indexIntrospection,
  type OperationKind,
  rootTypeOf,
} from '../model/graphql/schema-index'

export interface QueryBuilderState {
  /** Of the server that was asked last. */
  schema: GraphqlSchemaIndex
  operation: OperationKind
  structure: QueryStructure
  /** What was ticked for the other kind of operation. */
  parked: QueryStructure
  /** Rows whose arguments and sub-fields are in view. */
  open: ReadonlySet<QueryPath>
  hidesDeprecated: boolean
  /** Texts that stand in place of what the structure gives: stored ones, or typed ones. */
  document?: OwnText
  variables?: OwnText
  /** Of several in the document, the one to run; the first unless somebody has chosen. */
  operationName?: string
  /** What one click has taken away, until something else is done. */
  taken?: { by: 'document' | 'variables' | 'clear'; source: Partial<Source> }
  /** Stored texts that made way for what was ticked. They come back when nothing is ticked any more. */
  replaced?: OwnTexts
  /** What the structure gives. */
  generated: GeneratedOperation
  /** Fields above ticked ones. */
  ancestors: ReadonlySet<QueryPath>
}

interface OwnText {
  text: string
  /** By the user, here: only the user takes it back. */
  typed: boolean
}

type OwnTexts = Pick<QueryBuilderState, 'document' | 'variables'>

/** A query that is ticked together, typed, or both. It belongs to its request and outlives the view of it. */
export interface QueryBuilder extends StoreApi<QueryBuilderState> {
  edit: (change: (structure: QueryStructure) => QueryStructure) => void
  chooseOperation: (operation: OperationKind) => void
  toggleOpen: (path: QueryPath, open: boolean) => void
  collapseAll: () => void
  type: (part: 'document' | 'variables', text: string) => void
  /** Goes back to what the structure gives. */
  takeBack: (part: 'document' | 'variables') => void
  clear: () => void
  /** Gives back what was taken last. False where nothing was. */
  bringBack: () => boolean
  /** Which of several operations is to run. */
  chooseRun: (operationName: string) => void
  /** The request was changed elsewhere. */
  follow: (body: GraphqlBody) => void
  /** The server has told its schema. What was ticked stays if it means the same there, and as text if not. */
  takeSchema: (introspection: unknown) => void
}

const operationName = 'MyQuery'

/** The query with its values in place of variables. */
export const inlineDocument = (state: QueryBuilderState): string =>
  generateGraphqlOperation({ ...state, operationName, inline: true }).document

export const queryOf = ({ document, generated }: QueryBuilderState): string =>
  document?.text ?? generated.document

export const variablesOf = ({ variables, generated }: QueryBuilderState): string =>
  variables?.text ?? JSON.stringify(generated.variables, null, 2)

export const areVariablesValid = ({ variables }: QueryBuilderState): boolean =>
  !variables || isJsonObject(variables.text)

export const isValidQuery = (state: QueryBuilderState): boolean =>
  areVariablesValid(state) &&
  (state.document ? state.document.text.trim() !== '' : state.generated.errors.length === 0)

type Source = Omit<QueryBuilderState, 'generated' | 'ancestors' | 'taken'>

const withResults = (source: Source & Pick<QueryBuilderState, 'taken'>): QueryBuilderState => ({
  ...source,
  generated: generateGraphqlOperation({ ...source, operationName }),
  ancestors: ancestorsOf(source.structure.selection),
})

/** @param onEdit told of every change that the user makes here */
export function createQueryBuilder(body: GraphqlBody, onEdit: (body: GraphqlBody) => void): QueryBuilder {
  const store = createStore<QueryBuilderState>(() =>
    withResults({
      schema: indexIntrospection(null),
      operation: 'query',
      structure: emptyStructure,
      parked: emptyStructure,
      open: new Set(),
      hidesDeprecated: true,
      operationName: body.operationName,
      ...ownTexts(body),
    }),
  )

  function change(patch: Partial<Source>) {
    const before = store.getState()
    const after = patch.structure ? withResults({ ...before, ...patch }) : { ...before, ...patch }
    const [query, variables, { operationName }] = [queryOf(after), variablesOf(after), after]
    const isSame =
      query === queryOf(before) && variables === variablesOf(before) && operationName === before.operationName
    store.setState(isSame ? after : { ...after, taken: undefined })
    if (isSame) return
    // A text without it has none to choose.
    const isThere = operationName !== undefined && query.includes(operationName)
    onEdit({ query, variables, ...(isThere && { operationName }) })
  }

  /** Typed work that goes with one click can come back with another. */
  function take(by: NonNullable<QueryBuilderState['taken']>['by'], patch: Partial<Source>) {
    const before = store.getState()
    const names = Object.keys(patch) as (keyof Source)[]
    change(patch)
    store.setState({
      taken: { by, source: Object.fromEntries(names.map((name) => [name, before[name]])) },
    })
  }

  return {
    ...store,
    edit(edit) {
      const { structure: before, document, variables, replaced, open } = store.getState()
      const structure = edit(before)
      if (structure.roots.length === 0) return change({ structure, ...(!document && replaced) })
      const added = structure.rootCount > before.rootCount ? structure.roots.at(-1) : undefined
      // Whoever picks a field wants to see what comes of it, and its parts.
      change({
        structure,
        ...(added && { open: new Set([...open, added.field.name]) }),
        ...(added && !document?.typed && withoutStored({ document, variables })),
      })
    },
    chooseOperation(operation) {
      const { operation: before, structure, parked } = store.getState()
      if (operation !== before) change({ operation, structure: parked, parked: structure })
    },
    toggleOpen(path, isOpen) {
      const open = new Set(store.getState().open)
      if (isOpen) open.add(path)
      else open.delete(path)
      change({ open })
    },
    collapseAll: () =>
      change({ open: new Set(), structure: { ...store.getState().structure, expanded: new Set() } }),
    type: (part, text) => change({ [part]: { text, typed: true } }),
    takeBack(part) {
      const { variables } = store.getState()
      take(part, part === 'document' ? withoutStored({ variables }) : { variables: undefined })
    },
    clear: () =>
      take('clear', {
        structure: emptyStructure,
        open: new Set(),
        ...ownTexts({ query: '', variables: '' }),
      }),
    bringBack() {
      const { taken } = store.getState()
      if (taken) change(taken.source)
      return taken !== undefined
    },
    chooseRun: (operationName) => change({ operationName }),
    follow: (body) =>
      store.setState(
        withResults({
          ...store.getState(),
          structure: emptyStructure,
          operationName: body.operationName,
          taken: undefined,
          ...ownTexts(body),
        }),
      ),
    takeSchema(introspection) {
      const schema = indexIntrospection(introspection)
      if (schema.types.size === 0) return
      const before = store.getState()
      const { structure, operation, document, variables } = before
      const fields = rootTypeOf(schema, operation)?.fields ?? []
      const roots = structure.roots.flatMap((root) => {
        const field = fields.find(({ name }) => name === root.field.name)
        return field ? [{ ...root, field }] : []
      })
      const moved = withResults({ ...before, schema, structure: { ...structure, roots } })
      if (moved.generated.document === before.generated.document) return store.setState(moved)
      const texts = ownTexts({ query: queryOf(before), variables: variablesOf(before) })
      store.setState(
        withResults({
          ...before,
          schema,
          structure: emptyStructure,
          document: document ?? texts.document,
          variables: variables ?? texts.variables,
        }),
      )
    },
  }
}

/** A new request begins without any: they come of what is ticked. */
function ownTexts({ query, variables }: GraphqlBody): OwnTexts & Pick<QueryBuilderState, 'replaced'> {
  const own = (text: string) => ({ text, typed: false })
  const hasQuery = query.trim() !== ''
  const hasVariables = !/^(?:\{\s*\})?$/.test(variables.trim())
  return {
    document: hasQuery ? own(query) : undefined,
    variables: hasQuery || hasVariables ? own(variables || '{}') : undefined,
    replaced: undefined,
  }
}

/** Variables that were typed here stay. */
const withoutStored = ({ document, variables }: OwnTexts): Partial<QueryBuilderState> => ({
  document: undefined,
  variables: variables?.typed ? variables : undefined,
  ...((document || variables?.typed === false) && { replaced: { document, variables } }),
})
