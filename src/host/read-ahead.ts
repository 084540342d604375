interface Documents {
  list(): Promise<{ activeId: string | null }>
}
interface Records {
  readAhead(activeId: string | null): Promise<void>
}

/** The browser is still starting: what its page asks for first lies ready when it comes. Whoever asks hears of failures. */
export function readAhead(documents: Documents, records: Records): void {
  documents
    .list()
    .then(({ activeId }) => records.readAhead(activeId))
    .catch(() => {})
}
