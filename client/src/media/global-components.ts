import FullscreenView from './viewer/FullscreenView.vue'
import MediaContent from './viewer/MediaContent.vue'

/** What the media room gives to every template. */
export const mediaComponents = {
  FullscreenView,
  MediaContent,
}
