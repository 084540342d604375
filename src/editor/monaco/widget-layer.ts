const openWidgets = '.suggest-widget.visible, .parameter-hints-widget.visible, .find-widget.visible'

export interface WidgetLayer {
  layer: HTMLElement
  /** Escape has something to close. */
  hasOpenWidget: () => boolean
  remove: () => void
}

/**
 * A place for the lists and hovers that reach beyond their editor. In a dialog it must lie inside, since a click
 * outside closes the dialog; and Escape first closes the list. The answer removes it.
 */
export function addWidgetLayer(box: HTMLElement): WidgetLayer {
  const dialog = box.closest('[role=dialog], [role=alertdialog]')
  const layer = document.createElement('div')
  layer.className = 'monaco-editor kr-editor-overflow'
  const owner = dialog ?? document.body
  owner.append(layer)

  const hasOpenWidget = () => [layer, box].some((place) => place.querySelector(openWidgets))
  const keepDialog = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && hasOpenWidget()) event.preventDefault()
  }
  // Before the dialog, which listens on the document.
  if (dialog) window.addEventListener('keydown', keepDialog, { capture: true })
  return {
    layer,
    hasOpenWidget,
    remove() {
      window.removeEventListener('keydown', keepDialog, { capture: true })
      layer.remove()
    },
  }
}
