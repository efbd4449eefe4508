import { codeOf } from '#common/errors.ts'
import type { MakeRecord, MakeType } from '#common/makes.ts'
import { lastSegment, parentPath } from '#common/paths.ts'
import type { ContentPath, FileRecord, MediaType } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { tValue } from '@/core/i18n/index.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { getRandomString } from '@/core/values/strings.ts'

const MOST_ATTEMPTS = 20

/** Begins a make in a project, under a name that no other has, and resolves with its slug. */
export async function createMake({
  project_path,
  type,
  joint = ' - ',
  ...fields
}: {
  project_path: ContentPath
  type: MakeType
  /** Stands between the name of the type and what tells makes of one type apart. */
  joint?: string
} & Partial<MakeRecord>): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    const title = `${tValue(type)}${joint}${getRandomString()}`
    const additional_meta = { ...fields, type, title, requested_slug: title, $admins: 'parent_contributors' }
    try {
      return await api.createFolder({ path: `${project_path}/makes`, additional_meta })
    } catch (error) {
      const is_taken = codeOf(error) === 'unique_field_taken' && attempt < MOST_ATTEMPTS
      if (!is_taken) return telling(() => Promise.reject(error))
    }
  }
}

/** Under which field a make takes a media; some begin without it. */
interface Way {
  type: MakeType
  field?: keyof MakeRecord & `base_${string}`
}

const ways: Partial<Record<MediaType, Way[]>> = {
  video: [
    { type: 'video_assemblage' },
    { type: 'video_effects', field: 'base_media_filename' },
    { type: 'mix_audio_and_video', field: 'base_video_filename' },
  ],
  image: [{ type: 'video_assemblage' }, { type: 'mix_audio_and_image', field: 'base_image_filename' }],
  audio: [
    { type: 'mix_audio_and_image', field: 'base_audio_filename' },
    { type: 'mix_audio_and_video', field: 'base_audio_filename' },
  ],
}

/** What can be made of a media. */
export const waysToMake = ({ $type }: FileRecord): Way[] => ($type && ways[$type]) || []

export const createMakeFrom = ({ $path }: FileRecord, { type, field }: Way) =>
  createMake({
    project_path: parentPath($path),
    type,
    joint: '-',
    ...(type === 'video_effects' && { effect_type: 'black_and_white' }),
    ...(field && { [field]: lastSegment($path) }),
  })
