import { create } from 'zustand'
import { createJSONStorage, persist } from 'zustand/middleware'
import { HTTP_METHODS } from '../openapi/method'
import { isMethodToken } from '../openapi/path-item'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

const longestMethod = 64
const mostMethods = 100

export interface RememberedMethodsStore {
  /** Methods of the user's own, oldest first. */
  methods: string[]
  remember: (method: string) => void
}

/** Whatever was stored or typed, as a list of methods that nobody knows yet. */
export function normalizeMethods(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const methods = value
    .filter((method) => typeof method === 'string')
    .map((method) => method.trim().toUpperCase())
    .filter((method) => method.length <= longestMethod && isMethodToken(method))
    .filter((method) => !(HTTP_METHODS as readonly string[]).includes(method))
  return [...new Set(methods)].slice(-mostMethods)
}

export const useRememberedMethodsStore = create<RememberedMethodsStore>()(
  persist(
    (set) => ({
      methods: [],
      remember: (method) => set(({ methods }) => ({ methods: normalizeMethods([...methods, method]) })),
    }),
    {
      name: 'korrindal.http-methods.v1',
      storage: createJSONStorage(() => forgivingStorage),
      partialize: ({ methods }) => ({ methods }),
      merge: (stored, current) => ({
        ...current,
        methods: normalizeMethods((stored as Partial<RememberedMethodsStore> | undefined)?.methods),
      }),
    },
  ),
)
