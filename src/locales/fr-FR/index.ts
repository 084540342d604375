/**
 * Gathers the folder's JSON files by path, loaded with this module.
 */
export default import.meta.glob<object>('./*.json', { eager: true, import: 'default' })
