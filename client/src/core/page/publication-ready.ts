import { CodedError, type ErrorRecord } from '#common/errors.ts'

export const ready_for_export_event = 'READY_FOR_EXPORT'

const query = new URLSearchParams(location.search)
/** The server opened this page to print it: everything is drawn and loaded, also what nobody has scrolled to. */
export const is_captured = query.has('superadmintoken')
/** What the server makes of it. */
export const captured_as = query.get('captured_as') as 'pdf' | 'png' | null

/**
 * Tells whoever captures this page that it is laid out, or not yet. A page that can't show what it should gives an
 * `error`, with which the capture fails.
 */
export function setPublicationReadyState(is_ready: unknown, error?: string, more?: ErrorRecord) {
  const detail = { ready: is_ready === true, error, ...more }
  window.dispatchEvent(new CustomEvent(ready_for_export_event, { detail }))
}

const to_come = new Set<Promise<unknown>>()

/**
 * Keeps captures waiting for a part that comes later, such as a player or the layout of a book. If it fails, so does
 * the capture.
 */
export function awaited<Part>(part: Promise<Part>): Promise<Part> {
  to_come.add(part)
  const forget = () => to_come.delete(part)
  part.then(forget, () => {}) // a failed part stays, so that it is told
  return part
}

/**
 * Says that the page isn't ready, and then that it is: when all that is `awaited` has come, the typefaces of its texts
 * are there, and every picture is drawn or has failed.
 */
export async function tellWhenReady(view: HTMLElement) {
  setPublicationReadyState(false)
  try {
    do {
      await Promise.all(to_come)
      // What has come is drawn first, and may bring more with it.
      await new Promise(requestAnimationFrame)
      await document.fonts.ready
      await Promise.all([...view.querySelectorAll('img')].map(drawn))
      await Promise.all([...view.querySelectorAll('video')].map(posterLoaded))
    } while (!isComplete(view))
    setPublicationReadyState(true)
  } catch (error) {
    const { code, err_infos } = error instanceof CodedError ? error : {}
    setPublicationReadyState(false, error instanceof Error ? error.message : String(error), {
      code,
      err_infos,
    })
  }
}

const isComplete = (view: HTMLElement) =>
  !to_come.size &&
  document.fonts.status === 'loaded' &&
  [...view.querySelectorAll('img')].every(({ complete }) => complete)

function drawn(picture: HTMLImageElement) {
  picture.loading = 'eager'
  return picture.decode().catch(() => {})
}

function posterLoaded({ poster }: HTMLVideoElement) {
  return poster ? drawn(Object.assign(new Image(), { src: poster })) : undefined
}
