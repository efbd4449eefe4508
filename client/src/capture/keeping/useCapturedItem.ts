import { computed, onBeforeUnmount, ref, shallowRef, watch } from 'vue'
import type { ContentPath } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { followPath } from '@/core/folders/follow-path.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { toast } from '@/core/telling/toasts.ts'
import { createUpload, type Upload } from '@/media/import/upload.ts'
import type { CaptureMode } from '../modes.ts'
import { capture_location } from './capture-location.ts'
import { uniqueName, type CapturedItem } from './captured-item.ts'
import { awaitDecision, isLeft, leave, settle, takeLeft, takenAt, waiting } from './undecided.ts'

interface Options {
  path: () => ContentPath | undefined
  origin: () => string
  modes: () => CaptureMode[]
  must_validate_media: () => boolean
  /** What is captured goes to whoever opened the view. */
  handOver: () => ((item: CapturedItem) => void) | undefined
  /** Nothing is being captured at this moment. */
  is_idle: () => boolean
  insertMedia: (meta_filename: string) => void
}

/**
 * The one capture that awaits a decision. It stays until it is saved or dropped, also when its view closes: the next
 * view of the project offers it again.
 */
export function useCapturedItem(options: Options) {
  const media_to_validate = shallowRef<CapturedItem>()
  const upload = shallowRef<Upload>()
  const has_failed = ref(false)
  const media_is_being_sent = computed(() => upload.value !== undefined)
  const awaits_validation = computed(
    () => media_to_validate.value !== undefined && (options.must_validate_media() || has_failed.value),
  )
  let is_closed = false
  /** The view stays with the path at which it was opened. */
  const pathNow = followPath(options.path() ?? '')

  function keep(item: CapturedItem) {
    const handOver = options.handOver()
    if (handOver) return handOver(item)
    item.by ??= api.tokenpath.token_path
    awaitDecision(item)
    if (is_closed) return leave(pathNow, item)
    has_failed.value = false
    media_to_validate.value = item
    if (!options.must_validate_media()) save()
  }

  function drop() {
    if (!media_to_validate.value || media_is_being_sent.value) return
    settle(media_to_validate.value)
    media_to_validate.value = undefined
  }

  async function save({ fav = false } = {}) {
    const item = media_to_validate.value
    if (!item || !pathNow() || upload.value) return
    const { rawData, type, by } = item
    const own = createUpload({
      file: new File([rawData], uniqueName(item), { type: rawData.type, lastModified: takenAt(item) }),
      pathNow,
      additional_meta: {
        fav,
        $origin: options.origin(),
        $type: type === 'svg' ? 'image' : type,
        // on a shared tablet, somebody else may have logged in since
        ...(by && { $authors: [by] }),
        ...(capture_location.value && { $location: capture_location.value }),
      },
      onWait() {
        waiting.add(item)
        release(item)
      },
    })
    upload.value = own
    try {
      const meta_filename = await own.send()
      settle(item)
      release(item)
      toast.success(t('media_was_saved'))
      hub.emit('pane.animate', 'collect')
      options.insertMedia(meta_filename)
    } catch {
      // The upload has told why.
      if (media_to_validate.value !== item) return leave(pathNow, item)
      upload.value = undefined
      has_failed.value = true
      if (is_closed) leaveBehind()
    } finally {
      waiting.delete(item)
    }
  }

  /** Nobody has to decide about it any more, and the camera goes on. */
  function release(item: CapturedItem) {
    if (media_to_validate.value === item) upload.value = media_to_validate.value = undefined
  }

  function leaveBehind() {
    if (pathNow() && media_to_validate.value) leave(pathNow, media_to_validate.value)
    media_to_validate.value = undefined
  }

  watch(
    () =>
      options.must_validate_media() &&
      options.is_idle() &&
      !media_to_validate.value &&
      isLeft(options.path() ?? '', options.modes()),
    (is_offered) => {
      if (is_offered) media_to_validate.value = takeLeft(options.path()!, options.modes())
    },
    { immediate: true },
  )
  onBeforeUnmount(() => {
    is_closed = true
    if (!media_is_being_sent.value) leaveBehind()
  })

  return { media_to_validate, upload, media_is_being_sent, awaits_validation, has_failed, keep, drop, save }
}
