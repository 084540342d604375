/** Where people write, and the keys that undo are about what they wrote there. */
export const textFields = 'input:not([type="checkbox"], [type="radio"]), textarea, [contenteditable]'
