import { create } from 'zustand'
import type { StateStorage } from 'zustand/middleware'
import { errorText } from '../../base/error-text'
import type { Services } from '../../bridge/services'
import { writeReporter } from '../../platform/persistence-error'
import { isSecretVariable, type Variable } from '../../request/model/variables'
import { forgetUnsent, keepUnsent, unsentVariables, withUnsent } from './unsent-variables'

/** True while the last read or write of the stored variables has failed. */
export const useEnvironmentSaveState = create<{ failed: boolean }>()(() => ({ failed: false }))

const reportWritten = writeReporter()
const setFailed = (failed: boolean, reason?: string) => {
  if (useEnvironmentSaveState.getState().failed !== failed) useEnvironmentSaveState.setState({ failed })
  reportWritten(!failed, reason)
}
/** Until a write that failed is tried again. */
const retryMs = 10_000

const emptyRecord = '{"state":{"servers":[],"activeServerId":"","variables":[]},"version":0}'

/** The host keeps the text, encrypted. Nothing is written before it could be read: that would replace it. */
export function hostEnvironmentStorage(host: Services['environmentStorageApi']) {
  let readable = false
  /** What the host has, as far as this page knows. */
  let known: string | null = null
  let waiting: string | undefined
  let writing = Promise.resolve()
  let lastWriteFailed = false
  let retry: ReturnType<typeof setTimeout> | undefined

  const writeWaiting = async () => {
    if (waiting === undefined) return
    clearTimeout(retry)
    const value = waiting
    waiting = undefined
    const answer = await host
      .write(value)
      .catch((error) => ({ success: false as const, error: errorText(error) }))
    lastWriteFailed = !answer.success
    if (answer.success) {
      known = value
      if (waiting === undefined) forgetUnsent()
    }
    // The next attempt takes it along.
    if (lastWriteFailed) {
      waiting ??= value
      retry = setTimeout(writeSoon, retryMs)
    }
    setFailed(lastWriteFailed, answer.success ? undefined : answer.error)
  }
  const writeSoon = () => {
    writing = writing.then(writeWaiting)
  }
  const write = (text: string) => {
    if (!readable) {
      lastWriteFailed = true
      return setFailed(true)
    }
    // Only the latest of the records that queue up behind a slow write matters.
    waiting = text
    keepUnsent({ before: known, text })
    writeSoon()
  }

  const storage: StateStorage = {
    async getItem(key) {
      try {
        const answer = await host.read()
        if (!answer.success) throw new Error('Environment storage is locked')
        let { value } = answer
        if (value === null) {
          // An early version kept the variables in the page.
          value = localStorage.getItem(key)
          if (value !== null && !(await host.write(value)).success) {
            throw new Error('Environment migration failed')
          }
        }
        localStorage.removeItem(key)
        known = value
        readable = true
        setFailed(false)
        for (const [name, unsent] of unsentVariables()) {
          value = withUnsent(value, unsent)
          write(value)
          forgetUnsent(name)
        }
        return value
      } catch (error) {
        setFailed(true)
        throw error
      }
    },
    setItem: (_, text) => write(text),
    removeItem(key) {
      localStorage.removeItem(key)
      write(emptyRecord)
    },
  }

  return {
    storage,
    async flush() {
      writeSoon()
      await writing
      if (lastWriteFailed) throw new Error('Environment changes have not been saved.')
    },
  }
}

/** In a browser tab secrets live only as long as the page: the stored record holds them empty. */
export const browserEnvironmentStorage: StateStorage = {
  getItem(key) {
    const text = localStorage.getItem(key)
    if (text === null) return null
    try {
      const record = JSON.parse(text)
      const { variables } = record.state as { variables: Variable[] }
      const marked = variables.map((variable) => ({ ...variable, secret: isSecretVariable(variable) }))
      const withVariables = (list: Variable[]) =>
        JSON.stringify({ ...record, state: { ...record.state, variables: list } })
      localStorage.setItem(key, withVariables(withoutSecrets(marked)))
      return withVariables(marked)
    } catch {
      // The store starts empty and soon writes over this key.
      localStorage.setItem(`${key}.unreadable`, text)
      return null
    }
  },
  setItem(key, text) {
    try {
      localStorage.setItem(key, text)
      setFailed(false)
    } catch {
      setFailed(true)
    }
  },
  removeItem: (key) => localStorage.removeItem(key),
}

export const withoutSecrets = (variables: Variable[]): Variable[] =>
  variables.map((variable) =>
    isSecretVariable(variable) ? { ...variable, secret: true, value: '' } : variable,
  )
