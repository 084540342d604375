/** Whether the page runs in a window with the host's services, and not in an ordinary browser tab. */
export const isDesktop = (): boolean => window.workspaceApi !== undefined

/** Whether it is the window that the application has opened, and no tab of the user's own browser: only it gets this. */
export const isOwnWindow = (): boolean => window.cloudHostingApi !== undefined
