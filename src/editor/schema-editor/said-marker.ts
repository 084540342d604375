import { said } from '../../locales/said'
import type { editor } from '../monaco/monaco'

/** A marker as its reader's language says it. */
export const saidMarker = (marker: editor.IMarkerData): editor.IMarkerData => ({
  ...marker,
  message: said(marker.message),
})
