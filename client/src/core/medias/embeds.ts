/** Services whose pages can't be shown in a frame, but whose players can. */
const PEERTUBE = 'framatube.org'
const YOUTUBE = { pages: ['youtube.com', 'youtu.be'], player: 'www.youtube-nocookie.com' }
const VIMEO = { pages: 'vimeo.com', player: 'player.vimeo.com' }
const SOUNDCLOUD = { pages: 'soundcloud.com', player: 'w.soundcloud.com' }
const SCRATCH = 'scratch.mit.edu'
const TINKERCAD = 'www.tinkercad.com'

export type EmbedType = 'peertube' | 'youtube' | 'vimeo' | 'soundcloud' | 'scratch' | 'tinkercad' | 'any'

/** People leave out the beginning of a web address. */
export const withProtocol = (url: string) => (/^(https?|ftps?):\/\//.test(url) ? url : `http://${url}`)

/** What to show in a frame for a link: the player of a known service, else the page itself. */
export function transformURL({ url, autoplay = false }: { url: string; autoplay?: boolean }): {
  type: EmbedType
  src: string
} {
  const link = withProtocol(url)
  const leadsTo = (...hosts: string[]) => hosts.some((host) => link.includes(host))

  if (leadsTo(PEERTUBE) && link.includes('/w/'))
    return { type: 'peertube', src: getPeertubeEmbedFromUrl(link, autoplay) }
  if (leadsTo(...YOUTUBE.pages)) return { type: 'youtube', src: getYoutubeEmbedURLFromURL(link, autoplay) }
  if (leadsTo(VIMEO.pages)) return { type: 'vimeo', src: getVimeoEmbedURLFromURL(link, autoplay) }
  if (leadsTo(SOUNDCLOUD.pages))
    return { type: 'soundcloud', src: getSoundcloudEmbedURLFromURL(link, autoplay) }
  if (leadsTo(`${SCRATCH}/projects`) && !link.endsWith('/embed'))
    return { type: 'scratch', src: getScratchEmbedURLFromURL(link) }
  if (leadsTo(`${TINKERCAD.replace('www.', '')}/things/`))
    return { type: 'tinkercad', src: getTinkercadEmbedURLFromURL(link) }
  return { type: 'any', src: link }
}

export function getPeertubeEmbedFromUrl(url: string, autoplay: boolean) {
  return `https://${PEERTUBE}/videos/embed/${url.slice(url.lastIndexOf('/') + 1)}?autoplay=${autoplay}`
}

export function getYoutubeEmbedURLFromURL(url: string, autoplay: boolean) {
  const [, id] =
    url.match(/^.*(?:youtu\.be\/|v\/|u\/\w\/|embed\/|shorts\/|live\/|watch\?v=|&v=)([^#&?/]*)/) ?? []
  if (id?.length !== 11) return url
  const options =
    'iv_load_policy=3&modestbranding=1&playsinline=1&showinfo=0&rel=0&enablejsapi=1' + startOf(url)
  return `https://${YOUTUBE.player}/embed/${id}?autoplay=${autoplay}&${options}`
}

/** The second at which a link starts its video: `t=90`, `t=1m30s`. */
function startOf(url: string) {
  const [, hours, minutes, seconds] = url.match(/[?&#]t=(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s?)?/i) ?? []
  const start = Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60 + Number(seconds ?? 0)
  return start ? `&start=${start}` : ''
}

export function getVimeoEmbedURLFromURL(url: string, autoplay: boolean) {
  const [page = '', rest] = url.split(/[?#](.*)/)
  // A film that isn't listed is shown only to those who know its second part.
  const unlisted = /vimeo\.com.*?\/(\d+)\/([\da-f]{8,})\/?$/i.exec(page)
  const [, id, secret = new URLSearchParams(rest).get('h')] =
    unlisted ?? /vimeo\.com.*\/(\d+)/i.exec(page) ?? []
  if (!id) return url
  const options = 'loop=false&byline=false&portrait=false&title=false&transparent=0&dnt=true&playsinline=true'
  return `https://${VIMEO.player}/video/${id}?autoplay=${autoplay}&${options}${secret ? `&h=${secret}` : ''}`
}

export function getSoundcloudEmbedURLFromURL(url: string, autoplay: boolean) {
  return `https://${SOUNDCLOUD.player}/player/?url=${url}&color=0066cc&auto_play=${autoplay}&show_artwork=true`
}

/** Also of the page on which one writes the program, and of one that fills the window. */
export function getScratchEmbedURLFromURL(url: string) {
  const [project] = /^.*\/projects\/\d+/.exec(url) ?? []
  return project ? `${project}/embed` : url
}

export function getTinkercadEmbedURLFromURL(url: string) {
  const [, id] = url.match(/tinkercad\.com\/things\/(\w+)/) ?? []
  return id ? `https://${TINKERCAD}/embed/${id}` : url
}
