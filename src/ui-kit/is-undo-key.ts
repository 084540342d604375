/** Ctrl+Z, or Cmd+Z on a Mac. */
export const isUndoKey = ({
  ctrlKey,
  metaKey,
  shiftKey,
  key,
}: Pick<KeyboardEvent, 'ctrlKey' | 'metaKey' | 'shiftKey' | 'key'>): boolean =>
  (ctrlKey || metaKey) && !shiftKey && key.toLowerCase() === 'z'
