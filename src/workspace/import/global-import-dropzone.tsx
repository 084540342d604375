/** Holds the place of the import of files that are dropped on the window. */
export function GlobalImportDropzone() {
  return null
}
