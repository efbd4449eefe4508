import { onScopeDispose, ref, shallowReactive } from 'vue'
import { codeOf } from '#common/errors.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { t } from '@/core/i18n/index.ts'

/** The sentence for a failure that nobody knows more about. */
export const whatHappened = (error: unknown) =>
  codeOf(error) === 'ERR_NETWORK' ? t('connection_lost_in') : t('couldntbesaved')

/**
 * Does the same with many medias, one after the other. A failure stops the work and says why; another run goes on with
 * what is left. Whoever closes the dialog stops it too.
 */
export function useBatch({
  medias,
  work,
  explain = whatHappened,
}: {
  medias: () => FileRecord[]
  work: (media: FileRecord) => Promise<unknown>
  explain?: (error: unknown) => string
}) {
  // As they were at first: removed medias leave the selection while their batch goes on.
  const all = [...medias()]
  const done = shallowReactive(new Set<ContentPath>())
  const is_working = ref(false)
  const failure = ref<string>()
  let is_stopped = false
  onScopeDispose(() => (is_stopped = true))

  /** Answers whether everything is done. */
  async function run(): Promise<boolean> {
    if (is_working.value) return false
    is_working.value = true
    failure.value = undefined
    try {
      for (const media of all) {
        if (is_stopped) return false
        if (done.has(media.$path)) continue
        await work(media)
        done.add(media.$path)
      }
      return true
    } catch (error) {
      failure.value = explain(error)
      return false
    } finally {
      is_working.value = false
    }
  }

  return {
    medias: all,
    done,
    is_working,
    failure,
    run,
    /** Begins anew: what is to be done has changed. */
    forget: () => done.clear(),
  }
}
