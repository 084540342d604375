const key = 'korrindal.fetched-again'
/** The page's code holds back the first paint, so that nobody sees another theme; but not for ever. */
const paintsAfterMs = 5000

/**
 * A busy machine or a changing network may drop the page's code on its way, and the page would stay empty. It is
 * fetched once more by itself; after that the page offers it.
 */
export function fetchMissingCode() {
  let isMissing = false
  const notice = ({ target }: Event) => {
    isMissing ||= target instanceof Element && target.matches('script, [rel=stylesheet]')
  }
  window.addEventListener('error', notice, true)
  window.addEventListener('load', () => {
    window.removeEventListener('error', notice, true)
    if (!isMissing) return sessionStorage.removeItem(key)
    if (sessionStorage.getItem(key)) return
    sessionStorage.setItem(key, 'yes')
    location.reload()
  })
  setTimeout(() => document.querySelector('script[blocking]')?.removeAttribute('blocking'), paintsAfterMs)
}
