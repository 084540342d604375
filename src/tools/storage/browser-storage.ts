const ours = /^(korrindal[.:]|quality\.|(ai-config|chat-sessions|database-profiles)$)/

/** What the application keeps in this browser's local storage, the largest first. */
export function browserStorage(): { key: string; sizeBytes: number }[] {
  try {
    return Object.entries<string>(localStorage)
      .filter(([key]) => ours.test(key))
      .map(([key, text]) => ({ key, sizeBytes: new TextEncoder().encode(text).length }))
      .sort((one, other) => other.sizeBytes - one.sizeBytes)
  } catch {
    // A browser may refuse to show its storage at all.
    return []
  }
}
