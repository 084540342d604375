import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { FolderListing } from '../../bridge/services/shell'

type Answer = Awaited<ReturnType<NonNullable<typeof window.shellApi>['listFolder']>>

const lastFolderKey = 'korrindal.file-chooser.folder'

/**
 * The folder that a file chooser shows, and why the last one that was wanted can't be shown.
 *
 * @param first the folder to begin with, else that of last time
 * @param onShow another folder is there
 */
export function useFolder(first: string | undefined, onShow: () => void) {
  const [listing, setListing] = useState<FolderListing>()
  const [error, setError] = useState<string>()
  const visit = useRef(0)
  const beginning = useRef<Promise<void>>(undefined)
  const shown = useRef<FolderListing>(undefined)

  const show = (answer: Answer) => {
    setError(answer.error)
    if (!answer.success) return
    // A folder that was wanted before must not take its place later.
    visit.current++
    shown.current = answer.listing
    setListing(answer.listing)
    onShow()
  }
  /** Shows the first of these folders that can be read; undefined is where the host begins. */
  const open = async (...folders: (string | undefined)[]) => {
    const mine = ++visit.current
    for (const [index, folder] of folders.entries()) {
      const answer = await window.shellApi!.listFolder(folder)
      if (mine !== visit.current) return
      if (answer.success || index === folders.length - 1) return show(answer)
    }
  }
  const begin = useEffectEvent(() => {
    // The folder of last time may have gone since.
    beginning.current = open(first ?? localStorage.getItem(lastFolderKey) ?? undefined, undefined)
  })
  useEffect(() => begin(), [first])

  /** The folder that a name belongs to which somebody typed before it was there. */
  const whenShown = async () => {
    await beginning.current
    return shown.current
  }
  const remember = (folder = listing?.path) => folder && localStorage.setItem(lastFolderKey, folder)
  return { listing, error, setError, show, open, whenShown, remember }
}
