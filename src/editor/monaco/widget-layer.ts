const openWidgets = '.suggest-widget.visible, .parameter-hints-widget.visible, .find-widget.visible'

/**
 * A place for the lists and hovers that reach beyond their editor. In a dialog it must lie inside, since a click
 * outside closes the dialog; and Escape first closes the list. The answer removes it.
 */
export function addWidgetLayer(box: HTMLElement): { layer: HTMLElement; remove: () => void } {
  const dialog = box.closest('[role=dialog], [role=alertdialog]')
  const layer = document.createElement('div')
  layer.className = 'monaco-editor kr-editor-overflow'
  const owner = dialog ?? document.body
  owner.append(layer)

  const keepDialog = (event: KeyboardEvent) => {
    const isOpen = event.key === 'Escape' && [layer, box].some((place) => place.querySelector(openWidgets))
    if (isOpen) event.preventDefault()
  }
  // Before the dialog, which listens on the document.
  if (dialog) window.addEventListener('keydown', keepDialog, { capture: true })
  return {
    layer,
    remove() {
      window.removeEventListener('keydown', keepDialog, { capture: true })
      layer.remove()
    },
  }
}
