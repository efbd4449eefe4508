export const ready_for_export_event = 'READY_FOR_EXPORT'

/** Tells whoever captures this page that it is laid out, or not yet. */
export function setPublicationReadyState(is_ready: unknown) {
  window.dispatchEvent(new CustomEvent(ready_for_export_event, { detail: { ready: is_ready === true } }))
}
