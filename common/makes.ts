import type { ModuleRecord, PublicationRecord } from './publications.ts'
import type { FolderRecord } from './records.ts'

/** What can be made of a project's medias; all but the QR code by the recipe of the same name. */
export const make_types = [
  'video_assemblage',
  'video_effects',
  'stopmotion_animation',
  'mix_audio_and_video',
  'mix_audio_and_image',
  'qr_code',
] as const
export type MakeType = (typeof make_types)[number]

export const effect_types = [
  'black_and_white',
  'colored_filter',
  'slow_down',
  'speed_up',
  'reverse',
  'rotate',
  'mirror',
] as const
export type EffectType = (typeof effect_types)[number]

/** A folder that holds how a media is made. The base fields name medias of the project by their meta files. */
export interface MakeRecord extends FolderRecord, Pick<PublicationRecord, 'sections_list'> {
  type?: MakeType
  base_media_filename?: string
  base_image_filename?: string
  base_video_filename?: string
  base_audio_filename?: string
  effect_type?: EffectType
  /** `#rrggbb` */
  color_filter?: string
  /** Percent of the normal speed. */
  playback_speed?: number
  rotation?: 'cw' | 'ccw'
  flip?: 'hflip' | 'vflip' | 'hflip, vflip'
  /** Pictures a second. */
  frame_rate?: number
}

/** One picture or film of a montage or an animation. */
export interface EntryRecord extends ModuleRecord {
  transition_in?: 'fade' | 'none'
  /** Counts for the last entry only. */
  transition_out?: 'fade' | 'none'
  /** Seconds that a picture stays. */
  image_duration?: number
}
