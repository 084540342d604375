/** What a caught value has to say to a person. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))
