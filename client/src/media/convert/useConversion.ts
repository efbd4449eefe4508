import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { useTask } from '@/core/tasks.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { replaceOriginalWithNewFile } from '../edit/replace-original.ts'
import { conversionOf, type Wishes } from './conversion.ts'

/** Makes a new version of a media on the server, which may then take the place of the media. */
export function useConversion(media: () => FileRecord) {
  const task = useTask()

  const convert = (wishes: Wishes = {}) => {
    const { $path: path } = media()
    return task.start(() => api.optimizeFile({ path, instructions: conversionOf(media(), wishes) }))
  }

  /** The media keeps all that was said about it, and every story goes on showing it. Answers whether it is done. */
  function replaceOriginal() {
    const replacement = {
      original_media: media(),
      new_file: task.file.value!,
      processing_label: 'optimized',
      keep_original_path: true,
    }
    return telling(() => replaceOriginalWithNewFile(replacement)).then(
      () => true,
      () => false,
    )
  }

  return { ...task, convert, replaceOriginal }
}
