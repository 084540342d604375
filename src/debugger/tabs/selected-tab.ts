/** Where the focus goes when what had it has gone with its tab. */
export const selectedTab = () =>
  document.querySelector<HTMLElement>('.kr-debug-tabs [role="tab"][aria-selected="true"]')
