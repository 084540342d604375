/** Opens a link in the system's browser; a host that fails to answer at all rejects. */
export async function openExternal(url: string): Promise<void> {
  const answer = await window.aiToolApi?.invoke('shell.openExternal', { url })
  if (!answer?.success) window.open(url, '_blank', 'noopener,noreferrer')
}
