/*
 * Reads a chosen file as text, imports it as an environment and reports the new id, or reports a
 * failure without a reason. Too large a file, an unreadable one and invalid content all end in the
 * same callback.
 */
import type { Ref } from 'react'
import { textOfFile } from '../../request/model/answer-text'
import { importEnvironment } from './change-variables'
import { largestEnvironmentFile } from './postman-environment'

interface EnvironmentFileInputProps {
  ref: Ref<HTMLInputElement>
  onImport: (id: string) => void
  onFail: () => void
}

/** Imports the environment of a chosen file. Whoever offers that clicks on it: it is hidden. */
export function EnvironmentFileInput({ ref, onImport, onFail }: EnvironmentFileInputProps) {
  async function read(file: File) {
    try {
      // The size is checked before the content is read into memory.
      if (file.size > largestEnvironmentFile) throw new Error('The file is too large.')
      onImport(importEnvironment(await textOfFile(file)).id)
    } catch {
      onFail()
    }
  }
  return (
    <input
      ref={ref}
      type="file"
      hidden
      accept=".json,application/json"
      onChange={({ target }) => {
        const file = target.files?.[0]
        // Cleared so that choosing the same file again still fires a change event; the file is
        // taken out first, because clearing empties the list.
        target.value = ''
        if (file) void read(file)
      }}
    />
  )
}
