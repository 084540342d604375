/**
 * Holds the tree's default English texts, whose keys also give the type of a label set, and puts
 * node names into them.
 */
export const defaultTreeLabels = {
  search: 'Search...',
  searchTree: 'Search tree',
  expandAll: 'Expand all',
  collapseAll: 'Collapse all',
  refresh: 'Refresh',
  dragToReorder: 'Drag to reorder',
  required: 'Required',
  moreActions: 'More actions',
  moreActionsFor: 'More actions for {{name}}',
  treeNavigation: 'Tree navigation',
  contextMenuFor: 'Actions for {{name}}',
  confirmAction: 'Confirm?',
  noResults: 'No matching results',
  noItems: 'No items',
}

export type TreeLabels = typeof defaultTreeLabels

/**
 * As a function's result, a name containing $& is inserted literally.
 */
export const withName = (label: string, name: string): string => label.replaceAll('{{name}}', () => name)
