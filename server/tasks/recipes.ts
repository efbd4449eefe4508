import { loadPageAndExport } from './recipes/export-webpage.ts'
import { mixAudioAndImage, mixAudioAndVideo } from './recipes/mixes.ts'
import { videoAssemblage } from './recipes/montage.ts'
import { optimizeMedia } from './recipes/optimize-media.ts'
import { pdf, png } from './recipes/print-publication.ts'
import type { Recipe } from './recipe.ts'
import { stopmotion } from './recipes/stopmotion.ts'
import { trimVideo } from './recipes/trim-video.ts'
import { videoEffects } from './recipes/video-effects.ts'

/** Everything that a client can have made, by the name that it asks for. */
export const recipes: Record<string, Recipe> = {
  stopmotion,
  stopmotion_animation: stopmotion,
  pdf,
  png,
  webpage: loadPageAndExport,
  trim_video: trimVideo,
  mix_audio_and_image: mixAudioAndImage,
  mix_audio_and_video: mixAudioAndVideo,
  video_assemblage: videoAssemblage,
  optimize_media: optimizeMedia,
  video_effects: videoEffects,
}
