import { hub } from '../hub.ts'
import { awaited } from './publication-ready.ts'

/** The code with which `loadLate` fails. People have been told by then. */
export const part_is_missing = 'part_is_missing'

/**
 * Loads a part of the program when it is first needed, such as a heavy library. It fails when the server is out of
 * reach, or was updated and has newer parts; a dialog then says so and offers to load the page again. Components come
 * through `later` of the kit, which says it in their place.
 */
export async function loadLate<Part>(load: () => Promise<Part>): Promise<Part> {
  try {
    return await awaited(load())
  } catch (error) {
    console.error(error)
    hub.emit('part.missing')
    throw { code: part_is_missing }
  }
}

const savers = new Set<() => Promise<unknown>>()

/** Has unsaved work stored before somebody logs out or the page is loaded again; answers with the way to stop that. */
export function saveBeforeReload(save: () => Promise<unknown>) {
  savers.add(save)
  return () => void savers.delete(save)
}

/** Has all unsaved work of the page stored. */
export async function storeWork() {
  const settle = () => Promise.allSettled([...savers].map((save) => save()))
  await settle()
  // somebody may still be reading what could not be stored
  await settle()
}

/** Loads the page again, or another one as a whole: browsers don't ask again for a part that they missed. */
export async function loadPageAnew(address?: string) {
  await storeWork()
  if (address === undefined) location.reload()
  else location.assign(address)
}
