import type { Page } from 'puppeteer-core'
import type { DocumentStore } from '../src/documents/document-state'

type Actions = {
  [Name in keyof DocumentStore as DocumentStore[Name] extends (...all: never[]) => unknown
    ? Name
    : never]: DocumentStore[Name]
}
type Facts = Pick<DocumentStore, 'documents' | 'activeId' | 'conflicts' | 'error'>
type PageWithStore = { documentStore: { getState(): DocumentStore } }

/**
 * The document store of the running application. Its module is loaded already, so importing it once more from the
 * page gives the very store that the screens use.
 */
export async function documentStoreOf(page: Page) {
  await page.evaluate(`(async () => {
    for (let attempt = 0; !window.documentStore && attempt < 200; attempt++) {
      for (const { name } of performance.getEntriesByType('resource')) {
        // A worker that finds itself in the page would answer its own answers for ever.
        if (!/\\/assets\\/.*\\.js$/.test(name) || name.includes('.worker-')) continue
        for (const member of Object.values(await import(name))) {
          if (typeof member?.getState === 'function' && member.getState()?.diskChanged) window.documentStore = member
        }
      }
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    // The page itself begins: from then on it hears of every change.
    while (!window.documentStore.getState().ready) await new Promise((resolve) => setTimeout(resolve, 20))
  })()`)

  return {
    call: <Name extends keyof Actions>(name: Name, ...args: Parameters<Actions[Name]>) =>
      page.evaluate(
        (action, given) => {
          const state = (window as unknown as PageWithStore).documentStore.getState()
          return (state[action] as (...all: unknown[]) => unknown)(...given)
        },
        name as keyof Actions,
        args as unknown[],
      ) as Promise<Awaited<ReturnType<Actions[Name]>>>,
    /** Puts a text into the middle of a document, as the editor does when somebody types. */
    type: (id: string, text: string) =>
      page.evaluate(
        (documentId, typed) => {
          const { documents, update } = (window as unknown as PageWithStore).documentStore.getState()
          const { value } = documents.find((document) => document.id === documentId)!
          const middle = Math.trunc(value.length / 2)
          update(documentId, value.slice(0, middle) + typed + value.slice(middle))
        },
        id,
        text,
      ),
    /** Changes a text as it stands at this moment. */
    replace: (id: string, pattern: string, replacement: string) =>
      page.evaluate(
        (documentId, from, to) => {
          const { documents, update } = (window as unknown as PageWithStore).documentStore.getState()
          const { value } = documents.find((document) => document.id === documentId)!
          update(documentId, value.replace(new RegExp(from), to))
        },
        id,
        pattern,
        replacement,
      ),
    /** Waits until the page has stored what it was about to store. */
    rest: () =>
      page.evaluate(async () => {
        for (let before = -1, calm = 0; calm < 10; calm++) {
          const { totalBytes = 0, personalFiles = [] } = await window.workspaceApi!.getStorageInfo()
          // What the browser writes for itself never rests.
          const usage = totalBytes - personalFiles.find(({ key }) => key === 'others')!.sizeBytes
          if (usage !== before) calm = 0
          before = usage
          await new Promise((resolve) => setTimeout(resolve, 100))
        }
      }),
    state: (): Promise<Facts> =>
      page.evaluate(() => {
        const { documents, activeId, conflicts, error } = (
          window as unknown as PageWithStore
        ).documentStore.getState()
        return { documents, activeId, conflicts, error }
      }),
  }
}
