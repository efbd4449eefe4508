/*
 * Lists shortcodes and attributes ready to be copied, each with a translated explanation, and one
 * complete example that joins both.
 */
import { t } from '@/core/i18n/index.ts'

/** What writers may copy into a text to show medias of the web, and to say how they are shown. */

const peertube = 'embed: https://framatube.org/w/9c9de5e8-0a1e-484a-b099-e80766180a6d'

/**
 * A function and not a constant, so that the explanations are translated at each call, in the
 * language of that moment.
 */
export const mediaSamples = () => [
  { code: '(image: https://www.example.com/image.jpg)', explanation: t('embed_example_image') },
  { code: '(video: https://www.example.com/video.mp4)', explanation: t('embed_example_video') },
  { code: '(audio: https://www.example.com/audio.mp3)', explanation: t('embed_example_audio') },
  { code: '(pdf: https://www.example.com/document.pdf)', explanation: t('embed_example_pdf') },
  { code: `(${peertube})`, explanation: t('embed_example_peertube') },
  { code: '(embed: https://www.youtube.com/watch?v=jNQXAC9IVRw)', explanation: t('embed_example_youtube') },
  { code: '(embed: https://scratch.mit.edu/projects/10128407)', explanation: t('embed_example_scratch') },
]

/**
 * These make no shortcode alone: they go inside the round brackets, behind the source, as the
 * example below shows.
 */
export const attributeSamples = () => [
  { code: 'caption: Ma légende', explanation: t('embed_attr_caption') },
  { code: 'class: nomDeLaClasse', explanation: t('embed_attr_class') },
  { code: 'float: left', explanation: t('embed_attr_float_left') },
  { code: 'float: right', explanation: t('embed_attr_float_right') },
  { code: 'size: full', explanation: t('embed_attr_size_full') },
  { code: 'size: full-cover', explanation: t('embed_attr_size_full_cover') },
  { code: 'width: 5cm', explanation: t('embed_attr_width') },
]

/**
 * The caption needs no quotes, as it holds only letters and blanks; it ends where "class:" begins.
 */
export const example = `(${peertube} caption: Voici une vidéo de PeerTube class: maClass)`
