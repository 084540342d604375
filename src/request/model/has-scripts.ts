/** Whether anything would run before or after the request. */
export const hasScripts = ({ before, after }: { before: string; after: string }): boolean =>
  Boolean(before.trim() || after.trim())
