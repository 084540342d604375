/*
 * Shows the path of the current folder as buttons, one for each step, with a button to the parent
 * and a small form to create a folder. Every way to a folder ends in onOpen, and the parent does
 * the reading. A folder just created is opened at once, by the path that the host gave back.
 */
import { type FormEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FolderListing } from '../../bridge/services/shell'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { ArrowUp, FolderPlus } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { ancestors } from './visible-entries'

interface FolderPathProps {
  /** Nothing until the first folder was read. */
  listing: FolderListing | undefined
  onOpen: (path: string) => void
  onError: (error: string | undefined) => void
}

/** Where a folder lies, the ways up from it, and the way to a new one in it. */
export function FolderPath({ listing, onOpen, onError }: FolderPathProps) {
  const { t } = useTranslation()
  // Undefined hides the form; an empty string shows it with nothing typed yet.
  const [newFolder, setNewFolder] = useState<string>()

  async function createFolder(event: FormEvent) {
    event.preventDefault()
    // React passes events on to the parents in its tree, where this submit must not count for
    // another form.
    event.stopPropagation()
    const answer = await window.shellApi!.createFolder(listing!.path, newFolder!.trim())
    // The form stays open with the name in it, so that a name already taken can be changed and
    // sent again.
    if (!answer.success) return onError(answer.error)
    // Closed before the new folder opens, so that the form does not linger there with the old
    // name.
    setNewFolder(undefined)
    onOpen(answer.path)
  }

  return (
    <>
      <div className="kr-file-chooser-path">
        <IconButton
          icon={<ArrowUp />}
          label={t('fileChooser.up')}
          disabled={!listing?.parent}
          onClick={() => onOpen(listing!.parent!)}
        />
        <ol>
          {listing &&
            ancestors(listing.path).map((step) => (
              <li key={step.path}>
                <button type="button" onClick={() => onOpen(step.path)}>
                  {step.name}
                </button>
              </li>
            ))}
        </ol>
        <IconButton
          icon={<FolderPlus />}
          label={t('fileChooser.newFolder')}
          onClick={() => setNewFolder('')}
        />
      </div>
      {newFolder !== undefined && (
        <Form name="new folder" className="kr-file-chooser-new" onSubmit={createFolder}>
          <TextInput
            autoFocus
            value={newFolder}
            aria-label={t('fileChooser.newFolderName')}
            placeholder={t('fileChooser.newFolderName')}
            onChange={(event) => setNewFolder(event.target.value)}
          />
          <Button type="submit" disabled={!newFolder.trim()}>
            {t('fileChooser.create')}
          </Button>
        </Form>
      )}
    </>
  )
}
