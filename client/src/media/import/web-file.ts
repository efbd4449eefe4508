import { withProtocol } from '@/core/medias/embeds.ts'

const kinds = {
  image: 'jpg jpeg png gif webp svg bmp tiff tif',
  video: 'mp4 webm mov avi flv mkv wmv',
  audio: 'mp3 wav aac ogg',
  pdf: 'pdf',
  executable: 'exe msi deb rpm dmg pkg app bat cmd sh bash ps1',
  code: 'ino cpp c h hpp java py rb pl php lua go rs swift kt scala r m mm cs vb',
  archive: 'zip rar 7z tar gz',
}
export type WebFileKind = keyof typeof kinds | 'other'

/** A file of the web by its address; nothing for an address that names none, and for anything but the web. */
export function webFile(typed: string) {
  let url: URL
  try {
    url = new URL(withProtocol(typed.trim()))
  } catch {
    return undefined
  }
  const [, extension] = url.pathname.toLowerCase().match(/\.([a-z\d]+)$/) ?? []
  if (!extension || !/^https?:$/.test(url.protocol)) return undefined
  const [kind] = Object.entries(kinds).find(([, list]) => list.split(' ').includes(extension)) ?? ['other']
  return { src: url.href, kind: kind as WebFileKind, extension, name: lastSegment(url) || 'file' }
}

const lastSegment = ({ pathname }: URL) => pathname.slice(pathname.lastIndexOf('/') + 1)

/** What the new file is to be called. */
export function slugFrom(typed: string) {
  try {
    return lastSegment(new URL(typed)).replace(/\.[^.]+$/, '')
  } catch {
    return 'imported-file'
  }
}
