/** Whether the page runs in a window with the host's services, and not in an ordinary browser tab. */
export const isDesktop = (): boolean => window.workspaceApi !== undefined
