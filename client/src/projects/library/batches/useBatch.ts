import { onScopeDispose, ref, shallowReactive } from 'vue'
import { codeOf } from '#common/errors.ts'
import { lastSegment } from '#common/paths.ts'
import type { ContentPath, FileRecord } from '#common/records.ts'
import { explain } from '@/core/telling/explain.ts'

/**
 * Does the same with many medias, one after the other. A failure stops the work and says where and why; another run
 * goes on with what is left. Whoever closes the dialog stops it too.
 */
export function useBatch({
  medias,
  work,
  refusal,
}: {
  medias: () => FileRecord[]
  work: (media: FileRecord) => Promise<unknown>
  /** In words, where more is known about a failure than its code. */
  refusal?: () => string | undefined
}) {
  // As they were at first: removed medias leave the selection while their batch goes on.
  const all = [...medias()]
  const done = shallowReactive(new Set<ContentPath>())
  const is_working = ref(false)
  const failure = ref<string>()
  let in_turn = all
  let is_stopped = false
  onScopeDispose(() => (is_stopped = true))

  /** Answers whether everything is done. */
  async function run(): Promise<boolean> {
    if (is_working.value) return false
    is_working.value = true
    failure.value = undefined
    for (const media of in_turn) {
      if (is_stopped) break
      if (done.has(media.$path)) continue
      try {
        await work(media)
        done.add(media.$path)
      } catch (error) {
        const name = lastSegment(media.$path).replace(/\.meta\.txt$/, '')
        failure.value = `${name}: ${refusal?.() ?? explain(codeOf(error))}`
        // It must not hold up the others: somebody may have removed it.
        in_turn = [...in_turn.filter((other) => other !== media), media]
        break
      }
    }
    is_working.value = false
    return done.size === all.length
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
