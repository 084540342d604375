/** The files picked for rows of form bodies, by row. A browser tells no paths, so they live as long as the page. */
export const ChosenFormFiles = new Map<string, readonly File[]>()
