import type { FileRecord } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { useTask } from '@/core/tasks.ts'
import { toast } from '@/core/toasts.ts'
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
  async function replaceOriginal() {
    try {
      await replaceOriginalWithNewFile({
        original_media: media(),
        new_file: task.file.value!,
        processing_label: 'optimized',
        keep_original_path: true,
      })
      return true
    } catch {
      toast.error(t('couldntbesaved'))
      return false
    }
  }

  return { ...task, convert, replaceOriginal }
}
