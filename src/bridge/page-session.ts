const storageKey = 'korrindal.session'

/**
 * Opens the socket to the host, which lets in who has a secret that it knows or comes with the key of a link. The
 * secret lies in the storage of this very port, where a cookie would reach every port of the name; and the key stands
 * behind the "#", so that whoever only looks at the link does not use it up.
 */
export function openSocket(): WebSocket {
  const key = /^#enter=([\w-]+)$/.exec(location.hash)?.[1]
  if (key) history.replaceState(null, '', location.pathname)
  const secret = key ? newSecret() : (localStorage.getItem(storageKey) ?? 'none')
  const protocols = ['korrindal', secret, ...(key ? [key] : [])]
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}/bridge`, protocols)
  const refused = () => {
    // A link that was used may have been used by this browser.
    if (key) location.reload()
    else location.replace('/enter')
  }
  socket.addEventListener('close', refused)
  socket.addEventListener('open', () => {
    socket.removeEventListener('close', refused)
    localStorage.setItem(storageKey, secret)
  })
  return socket
}

const newSecret = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(32)), (byte) => byte.toString(16).padStart(2, '0')).join(
    '',
  )
