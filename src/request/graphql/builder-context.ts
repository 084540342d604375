import { createContext, useContext } from 'react'
import { useStore } from 'zustand'
import type { QueryPath } from '../model/graphql/query-path'
import type { QueryBuilder, QueryBuilderState } from './query-builder'

export const BuilderContext = createContext<QueryBuilder | undefined>(undefined)

export function useBuilder(): QueryBuilder {
  const builder = useContext(BuilderContext)
  if (!builder) throw new Error('Only available inside the query builder.')
  return builder
}

export const useBuilderState = <Selected>(select: (state: QueryBuilderState) => Selected): Selected =>
  useStore(useBuilder(), select)

/** What is wrong at one place of the query. A text of the user's own is not judged by what was ticked. */
export const useProblem = (path: QueryPath): string | undefined =>
  useBuilderState(({ document, generated }) =>
    document ? undefined : generated.errors.find((error) => error.path === path)?.message,
  )
