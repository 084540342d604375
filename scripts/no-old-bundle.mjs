/** Stands in for what opens old bundles of certificates, where nobody can name one. */
export const openOldBundle = () => undefined
