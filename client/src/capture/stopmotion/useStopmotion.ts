import { refAutoReset } from '@vueuse/core'
import { reactive, ref, watch } from 'vue'
import { codeOf } from '#common/errors.ts'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath } from '#common/records.ts'
import { followPath } from '@/core/folders/follow-path.ts'
import { madeBy } from '@/core/tasks.ts'
import { explain } from '@/core/telling/explain.ts'
import { toast } from '@/core/telling/toasts.ts'
import { beginAnimation, queueOf, takeWithoutPlace } from './picture-queue.ts'

const MOMENT = 500

/** The animation that is open in a capture view. */
export function useStopmotion({
  path,
  stopmotion_slug,
  openStopmotion,
  insertMedia,
}: {
  path: () => ContentPath | undefined
  stopmotion_slug: () => string | undefined
  openStopmotion: (slug?: string) => void
  insertMedia: (meta_filename: string) => void
}) {
  /** Known here before the host gives it back: the next picture may come at once. */
  const slug = ref(stopmotion_slug())
  watch(stopmotion_slug, (now) => (slug.value = now))
  /** They stay the same for every animation that is opened. */
  const settings = reactive({ frame_rate: 4, onion_skin_opacity: 0 })
  const show_live_feed = ref(true)
  const is_validating_stopmotion_video = ref(false)
  const show_stopmotion_list = ref(false)
  /** The last picture, which stays on the screen for a moment. */
  const just_taken = refAutoReset<{ type: 'image'; rawData: Blob } | undefined>(undefined, MOMENT)

  /** The next picture may come before the view goes along with a project that moves. */
  const pathNow = followPath(path() ?? '')
  const pathOf = (slug: string) => `${pathNow()}/stopmotions/${slug}`

  /** Takes a name or a whole path; nothing closes the open one. */
  function open(wanted?: string) {
    const next = wanted && lastSegment(wanted)
    show_stopmotion_list.value = is_validating_stopmotion_video.value = false
    show_live_feed.value = true
    // To open what is open would close it.
    if (slug.value === next) return
    slug.value = next
    openStopmotion(next)
  }

  /** Adds a picture; the first one begins an animation. Answers whether there is one now. */
  async function add(picture: Promise<Blob>): Promise<boolean> {
    show_live_feed.value = true
    try {
      // Between the new folder and its opening there must be no moment in which another picture could begin a second.
      const rawData = await picture
      const opened = slug.value ?? (await beginAnimation(pathNow()))
      queueOf(pathOf(opened)).add(rawData)
      just_taken.value = { type: 'image', rawData }
      if (slug.value !== opened) open(opened)
    } catch (error) {
      console.warn(error)
      toast.error(explain(codeOf(error)))
    }
    return slug.value !== undefined
  }

  /** Puts pictures that lost their animation into the open one, or into one of their own. */
  async function addWithoutPlace() {
    try {
      const opened = slug.value ?? (await beginAnimation(pathNow()))
      queueOf(pathOf(opened)).addFiles(takeWithoutPlace())
      if (slug.value !== opened) open(opened)
    } catch (error) {
      toast.error(explain(codeOf(error)))
    }
  }

  /** Tells the host of the film. */
  async function follow({ task_id }: { task_id: string }) {
    const film = await madeBy(task_id)
    if (film) insertMedia(lastSegment(film.$path))
  }

  return {
    slug,
    settings,
    just_taken,
    show_live_feed,
    is_validating_stopmotion_video,
    show_stopmotion_list,
    pathOf,
    open,
    add,
    addWithoutPlace,
    follow,
  }
}
