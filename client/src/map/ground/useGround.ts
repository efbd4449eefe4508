import { onBeforeUnmount, onMounted, ref, shallowRef, watch } from 'vue'
import type { FileRecord } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/telling/toasts.ts'
import { createPictureGround, createTileGround, type Ground } from './ground.ts'
import { loadPicture } from './picture.ts'

/** The ground of a map, made anew when another one is chosen. Without one, `notice` says what is missing. */
export function useGround({
  map_baselayer,
  map_base_media,
  can_edit,
}: {
  map_baselayer: () => string | undefined
  map_base_media: () => FileRecord | undefined
  /** Whoever only reads isn't told what to do about it. */
  can_edit: () => boolean | undefined
}) {
  const ground = shallowRef<Ground>()
  const notice = ref<string>()
  const is_loading = ref(true)
  let reload = () => {}

  watch(
    () => {
      const { $path, $media_filename } = (map_baselayer() === 'image' && map_base_media()) || {}
      return [map_baselayer(), $path, $media_filename] as const
    },
    async ([name], _before, onCleanup) => {
      let left = false
      onCleanup(() => (left = true))
      notice.value = undefined
      if (name === 'image') {
        is_loading.value = true
        const found = await createFromMedia()
        if (left) return
        // The ground before may count in degrees: whatever was placed on it now would be lost.
        ground.value = found
      } else ground.value = name === 'color' ? createPictureGround() : createFromTiles(name)
      is_loading.value = false
    },
    { immediate: true },
  )

  async function createFromMedia() {
    const media = map_base_media()
    if (!media?.$type) {
      notice.value = t(media ? 'media_not_found' : 'choose_image_basemap')
      return undefined
    }
    try {
      return createPictureGround(await loadPicture(media), media.caption)
    } catch (error) {
      console.error('The picture below the map can’t be shown', error)
      notice.value = t('media_not_found')
      return undefined
    }
  }

  /** Says it once when tiles are missing; when there is none at all, for as long as that lasts. */
  function createFromTiles(name?: string) {
    let [has_some, was_told] = [false, false]
    const made = createTileGround(name, {
      loaded() {
        has_some = true
        if (ground.value === made) notice.value = undefined
      },
      failed() {
        if (ground.value !== made) return
        if (!has_some)
          notice.value = t(can_edit() ? 'basemap_needs_internet' : 'basemap_needs_internet_readers')
        else if (!was_told) {
          was_told = true
          toast.error(t('failed_loading_tiles'))
        }
      },
    })
    reload = () => notice.value && made.source?.refresh()
    return made
  }

  const tryAgain = () => reload()
  onMounted(() => window.addEventListener('online', tryAgain))
  onBeforeUnmount(() => window.removeEventListener('online', tryAgain))

  return { ground, notice, is_loading }
}
