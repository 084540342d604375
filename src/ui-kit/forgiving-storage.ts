const tried = <T>(action: () => T, otherwise: T): T => {
  try {
    return action()
  } catch {
    return otherwise
  }
}

/** Local storage for what may be forgotten (theme, panel sizes): full or blocked storage disturbs nobody. */
export const forgivingStorage = {
  getItem: (key: string) => tried(() => localStorage.getItem(key), null),
  setItem: (key: string, value: string) => tried(() => localStorage.setItem(key, value), undefined),
  removeItem: (key: string) => tried(() => localStorage.removeItem(key), undefined),
}
