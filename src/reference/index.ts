export { SpecleafLocalization } from './localization'
export type { ReferenceOperation } from './model/operations'
export { Specleaf, type SpecleafHandle, type SpecleafProps } from './specleaf'
