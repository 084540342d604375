/** What the host offers for databases; nothing in an ordinary browser tab. */
export const getDatabaseApi = () => window.databaseApi

export const isDatabaseAvailable = (): boolean => getDatabaseApi() !== undefined
