import { computed, ref, shallowRef, toValue, watch, type MaybeRefOrGetter } from 'vue'
import { codeOf, type ErrorCode } from '#common/errors.ts'
import { folderAbove, isWithin, listsAbove } from '#common/paths.ts'
import type { ContentPath, FolderRecord } from '#common/records.ts'
import { api } from '../api.ts'
import { hub, onHub } from '../hub.ts'

type Path = MaybeRefOrGetter<ContentPath | undefined>

/** Shows a folder with its files and keeps it current for as long as the component lives. */
export function useLiveFolder(path: Path) {
  const { found: folder, ...state } = useLive(path, (path) => api.getFolder({ path }))
  return { folder, ...state }
}

/** The same for the folders of one type, such as `spaces`. */
export function useLiveFolders(path: Path) {
  const { found: folders, ...state } = useLive<FolderRecord[]>(path, (path) => api.getFolders({ path }))
  return { folders, ...state }
}

/** A publication with its project, whose medias it shows: `getSourceMedia` finds them all for as long as both are held. */
export function useLivePublication(path: Path) {
  const { folder: publication, failure, is_loading } = useLiveFolder(path)
  const project = useLiveFolder(() => folderAbove(toValue(path) ?? ''))
  return {
    publication,
    project: project.folder,
    failure,
    is_loading: computed(() => is_loading.value || project.is_loading.value),
  }
}

/** Hears what happens in a folder, also where that moves: whoever is at work in it goes along only later. */
function stayWith(path: ContentPath) {
  const rooms = new Set<ContentPath>()
  function join(room: ContentPath) {
    if (!rooms.has(room)) api.join({ room })
    rooms.add(room)
  }
  join(path)
  const follow = () => join(api.placeNow(path))
  follow()
  hub.on('folder.removed', follow)
  return () => {
    hub.off('folder.removed', follow)
    for (const room of rooms) api.leave({ room })
  }
}

function useLive<Found extends object>(path: Path, read: (path: ContentPath) => Promise<Found>) {
  const found = shallowRef<Found>()
  const failure = ref<ErrorCode>()
  const is_loading = ref(true)
  const attempt = ref(0)

  watch(
    [() => toValue(path), attempt],
    async ([now], [before], onCleanup) => {
      let left = false
      onCleanup(() => (left = true))
      // While it is tried again, what is wrong stays on the screen.
      if (now !== before) {
        found.value = failure.value = undefined
        is_loading.value = Boolean(now)
      }
      if (!now) return
      onCleanup(stayWith(now))
      try {
        const answer = await read(now)
        if (left) return
        found.value = answer
        failure.value = undefined
      } catch (error) {
        if (left) return
        failure.value = codeOf(error)
      }
      is_loading.value = false
    },
    { immediate: true },
  )

  onHub('folder.closed', ({ path: closed, code }) => {
    if (closed !== toValue(path)) return
    found.value = undefined
    failure.value = code
  })

  // A screen that failed for want of a connection comes back with it.
  const tryAgain = () => failure.value && attempt.value++
  onHub('socketio.connect', tryAgain)

  // What a program holds on the server comes back by itself.
  watch([failure, attempt], ([code], _before, onCleanup) => {
    if (code !== 'cant_be_read_now') return
    const wait = setTimeout(tryAgain, 10_000)
    onCleanup(() => clearTimeout(wait))
  })

  // Somebody may be let in, or the folder restored: the lists in which it stands tell of that.
  watch(failure, (code, _before, onCleanup) => {
    if (!code) return
    for (const room of listsAbove(toValue(path) ?? '')) {
      api.join({ room })
      onCleanup(() => api.leave({ room }))
    }
  })
  onHub('folder.changed', ({ path: changed }) => {
    if (isWithin(toValue(path) ?? '', changed)) tryAgain()
  })

  return { found, failure, is_loading }
}
