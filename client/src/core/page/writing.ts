/** What people write in. */
export const text_boxes = 'input:not([type=radio], [type=checkbox]), textarea, [contenteditable=true]'

/** Whether somebody is writing there, at this moment if nothing else is said. */
export const isWriting = (element = document.activeElement) => Boolean(element?.closest?.(text_boxes))
