export const openImportEvent = 'korrindal:open-import'

/** Opens the import dialog from any screen. */
export const openImportDialog = () => window.dispatchEvent(new Event(openImportEvent))
