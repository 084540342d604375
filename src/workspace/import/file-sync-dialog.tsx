/** Holds the place of the dialog that settles changes of files on the disk. */
export function FileSyncDialog() {
  return null
}
