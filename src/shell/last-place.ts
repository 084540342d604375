import { useEffect } from 'react'
import { useLocation } from 'react-router'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

const key = 'korrindal.last-place.v1'

/** A new window opens where the last one was left, unless its address names a place. */
export function returnToLastPlace() {
  const place = forgivingStorage.getItem(key)
  if (place && !location.hash) history.replaceState(null, '', `#${place}`)
}

export function RememberPlace() {
  const { pathname } = useLocation()
  useEffect(() => forgivingStorage.setItem(key, pathname), [pathname])
  return null
}
