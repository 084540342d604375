/*
 * Joins what the document says of a request's body with what the session holds of it now. The
 * documented part is worked out again only when parsed changes, while the chosen file and the
 * other bodies follow the store. Both ways of choosing hand the store an updater, so a change
 * starts from the state of that moment and not from the one last rendered.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { noBody } from '../../request/body/body-formats'
import type { BodyChoice } from '../../request/body/multi-body'
import { bodyExample, documentedBodyTypes } from '../../request/model/body-example'
import { bodyFileOf, withBodyFile, withBodyType } from '../../request/model/body-formats'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'

/** The formats of an open request's body, each with the example that its document has. */
export function useBodyChoice({ store, parsed }: Pick<DebugSession, 'store' | 'parsed'>): BodyChoice {
  // The selector builds a new object on each call, so it is compared field by field; compared by
  // identity it would look changed every time.
  const state = useDebugSessionStore(
    store,
    useShallow((state) => ({ otherBodies: state.otherBodies, file: bodyFileOf(state) })),
  )
  const documented = useMemo(() => {
    const { doc, op } = parsed
    const types = documentedBodyTypes(op.requestBody, doc)
    const examples = new Map<string, string>()
    return {
      types,
      /** The same each time: the rows of a form have ids. */
      exampleOf(type: string): string {
        // A text that is already kept wins, even an empty one, because ?? passes over undefined
        // only.
        const known = examples.get(type)
        const example = known ?? (types.includes(type) ? bodyExample(op.requestBody, doc, type).body : '')
        examples.set(type, example)
        return example
      },
    }
  }, [parsed])
  const { types, exampleOf } = documented
  return {
    documented: types,
    typed: Object.keys(state.otherBodies ?? {}),
    choose: (type) => store.setState((now) => withBodyType(now, type === noBody ? '' : type, exampleOf)),
    file: state.file,
    chooseFile: (file, type) => store.setState((now) => withBodyFile(now, file, type)),
  }
}
