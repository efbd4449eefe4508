import { until } from '@vueuse/core'
import { computed, reactive, ref, shallowRef } from 'vue'
import { codeOf } from '#common/errors.ts'
import { inTurn } from '#common/in-turn.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { followPath, onePerPath } from '@/core/folders/follow-path.ts'
import { hub } from '@/core/hub.ts'
import { t } from '@/core/i18n/index.ts'
import { keepPage } from '@/core/page/hold-page.ts'
import { keepSending } from '@/core/page/sending.ts'
import { isOwn, waitsForLogin } from '@/core/rights.ts'
import { explain } from '@/core/telling/explain.ts'
import { isFinal } from '@/core/telling/missing.ts'
import { toast } from '@/core/telling/toasts.ts'
import { getRandomString } from '@/core/values/strings.ts'
import { changeMeta, readNow } from '@/kit/saving/change-meta.ts'
import { createUpload, type Upload } from '@/media/import/upload.ts'
import { insertBefore, readList, writeList } from './images-list.ts'

/** Pictures whose animation is gone or closed to this person. They stay with the page until they get another place. */
const without_place = shallowRef<Upload[]>([])
keepPage(() => without_place.value.length > 0)

/** Those of whoever is logged in. */
export const own_without_place = computed(() => without_place.value.filter(isOwn))

function keepWithoutPlace(pictures: Upload[]) {
  without_place.value = [...without_place.value, ...pictures]
  toast.error(t('pictures_without_place', { count: pictures.length }), { delay: 8000 })
}

/** Hands them over, to a queue or to nobody. */
export function takeWithoutPlace(): File[] {
  const own = own_without_place.value
  without_place.value = without_place.value.filter((picture) => !own.includes(picture))
  return own.map(({ file }) => file)
}

/** Pictures of one animation on their way to the server. They are listed in the order in which they were taken. */
function createQueue(first_path: ContentPath) {
  const pathNow = followPath(first_path)
  const waiting = shallowRef<Upload[]>([])
  /** The first picture could not be sent; the others wait behind it. */
  const is_stuck = ref(false)
  /** It was begun without a line, and its folder may not be there yet. */
  const is_new = ref(false)
  let has_folder = false
  /** The picture that is there and isn't listed yet, as far as the server has answered. */
  const unlisted = ref<string>()
  let known: Fields | undefined
  const { is_running, run } = keepSending(() => waiting.value.length > 0, sendAll)

  function add(picture: Blob) {
    const now = Date.now()
    addFiles([new File([picture], `${now}.jpeg`, { type: picture.type, lastModified: now })])
  }

  function addFiles(files: File[]) {
    const additional_meta = { $origin: 'capture' }
    const uploads = files.map((file) => createUpload({ file, pathNow, additional_meta, is_quiet: true }))
    waiting.value = [...waiting.value, ...uploads]
    run()
  }

  async function sendAll() {
    is_stuck.value = false
    while (waiting.value[0] && !is_stuck.value) {
      try {
        if (is_new.value && !has_folder) await makeFolder()
        await send(waiting.value[0])
        waiting.value = waiting.value.slice(1)
      } catch (error) {
        const code = codeOf(error)
        if (waitsForLogin(waiting.value[0], error)) {
          is_stuck.value = true
        } else if (!isFinal(code)) {
          is_stuck.value = true
          toast.error(`${t('media_couldnt_be_sent')}\n${explain(code)}`)
        } else {
          keepWithoutPlace(waiting.value)
          waiting.value = []
          is_new.value = false
          unlisted.value = undefined
        }
      }
    }
  }

  async function makeFolder() {
    const path = await pathNow.found()
    const findArrived = () =>
      readNow(path, {}).then(
        () => ({ new_folder_slug: lastSegment(path) }),
        () => undefined,
      )
    await api.createFolder({
      path: parentPath(path),
      additional_meta: { ...fields_of_animation, requested_slug: lastSegment(path) },
      patience: { findArrived },
    })
    has_folder = true
    hub.emit('folder.changed', { path: pathNow() })
  }

  async function send(upload: Upload) {
    const m = (unlisted.value ??= await upload.send())
    await inTurn(pathNow(), async () => {
      known ??= { images_list: (await readNow(await pathNow.found(), {})).images_list }
      const add = insertBefore({ m, d: 1 })
      known = await changeMeta({
        path: pathNow.found,
        known,
        change(stored) {
          const next = add(readList(stored))
          return next && writeList(next)
        },
        patience: {},
      })
    })
    unlisted.value = undefined
  }

  /** Resolves once nothing is on its way any more: whether all of it has arrived. */
  async function settled(): Promise<boolean> {
    await until(is_running).toBe(false)
    return waiting.value.length === 0
  }

  return reactive({ pathNow, waiting, unlisted, is_running, is_stuck, is_new, add, addFiles, run, settled })
}

/** The queue of an animation. It goes on when the editor closes. */
export const queueOf = onePerPath(createQueue)

const fields_of_animation = { $admins: 'parent_contributors' }

async function begin(path: ContentPath): Promise<string> {
  try {
    return await api.createFolder({ path, additional_meta: fields_of_animation, patience: null })
  } catch (error) {
    if (codeOf(error) !== 'ERR_NETWORK') throw error
  }
  const slug = `untitled-${getRandomString(6)}`
  queueOf(`${path}/${slug}`).is_new = true
  return slug
}

const beginnings = new Map<ContentPath, Promise<string>>()

/** Makes the folder of a new animation. Pictures that are taken meanwhile belong to the same. */
export function beginAnimation(project_path: ContentPath): Promise<string> {
  const begun = beginnings.get(project_path) ?? begin(`${project_path}/stopmotions`)
  beginnings.set(project_path, begun)
  const forget = () => beginnings.delete(project_path)
  begun.then(forget, forget)
  return begun
}
