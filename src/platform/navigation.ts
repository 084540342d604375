import { useLayoutEffect } from 'react'
import { type NavigateOptions, useLocation, useNavigate } from 'react-router'

let router: { navigate: ReturnType<typeof useNavigate>; pathname: string } | undefined

/** Stands inside the router, before the pages: what is no component finds its way through it. */
export function RouterAccess() {
  const navigate = useNavigate()
  const { pathname } = useLocation()
  useLayoutEffect(() => {
    router = { navigate, pathname }
  }, [navigate, pathname])
  return null
}

/** Shows another tool or page. */
export const goTo = (path: string, options?: NavigateOptions): void => void router?.navigate(path, options)

/** The address of the page in front, such as "/test". */
export const shownPath = (): string | undefined => router?.pathname
