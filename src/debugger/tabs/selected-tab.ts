/** Where the focus goes when what had it has gone with its tab. After the last one there is something to begin with. */
export const selectedTab = () =>
  document.querySelector<HTMLElement>(
    '.kr-debug-tabs [role="tab"][aria-selected="true"], .kr-debug-tabs ~ .kr-empty-state button',
  )
