import type { Takes } from './disk/tree.ts'
import type { ContentPath, Cover, FileInfos, MediaType, Place, Thumbs } from '#common/records.ts'

/**
 * What the store needs of the media room. The store comes first in the house, so the start sequence hands it its
 * maker with `useMediaMaker`; without one, records simply have no pictures.
 */
export interface MediaMaker {
  makeThumbForMedia(media: Media): Promise<Thumbs | 'no_preview' | false>
  getInfosForFile(media: Media): Promise<FileInfos>
  /** Makes the cover's thumbnails where they are missing. */
  makeFolderCover(where: { path_to_folder: ContentPath }): Promise<Cover>
  removeFolderCover(where: { path_to_folder: ContentPath }): Promise<void>
  removeFileThumbs(media: { path_to_folder: ContentPath; media_filename: string }): Promise<void>
  removeFolderThumbs(where: { path_to_folder: ContentPath }): Promise<void>
  duplicateThumbFolder(where: {
    path_to_source_folder: ContentPath
    path_to_destination_folder: ContentPath
    /** When the folder began to be copied. */
    made_before: number
    takes?: Takes
  }): Promise<void>
  moveThumbFolder(where: {
    path_to_source_folder: ContentPath
    path_to_destination_folder: ContentPath
  }): Promise<void>
  copyThumbFiles(files: MovedMedia): Promise<void>
  moveThumbFiles(files: MovedMedia): Promise<void>
  /** Writes an upright image that fits a square of `resolution` pixels; both paths are absolute. */
  makeImageFromPath(image: {
    full_path: string
    new_path: string
    resolution: number
    format?: 'jpeg' | 'png'
    withoutEnlargement?: boolean
  }): Promise<void>
  getGPSFromFile(full_path: string): Promise<Place | undefined>
  /** Makes an MP4 that a browser recorded one that every player knows. */
  indexRecording(full_path: string): Promise<void>
}

/** Where what was made from a media goes with it. */
export interface MovedMedia {
  path_to_folder: ContentPath
  media_filename: string
  path_to_destination_folder: ContentPath
  new_filename: string
}

export interface Media {
  media_type: MediaType | undefined
  media_filename: string
  path_to_folder: ContentPath
  /** Missing thumbnails begin to be made once this resolves. */
  not_before?: Promise<unknown>
}

const nothing = async () => {}

const withoutPictures: MediaMaker = {
  makeThumbForMedia: async () => false,
  getInfosForFile: async () => ({}),
  makeFolderCover: async () => {
    throw new Error('No media tools')
  },
  removeFolderCover: nothing,
  removeFileThumbs: nothing,
  removeFolderThumbs: nothing,
  duplicateThumbFolder: nothing,
  moveThumbFolder: nothing,
  copyThumbFiles: nothing,
  moveThumbFiles: nothing,
  makeImageFromPath: async () => {
    throw new Error('No media tools')
  },
  getGPSFromFile: async () => undefined,
  indexRecording: nothing,
}

export let mediaMaker: MediaMaker = withoutPictures

export function useMediaMaker(maker: MediaMaker) {
  mediaMaker = maker
}
