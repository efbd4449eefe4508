import type { MediaMaker } from '../store/media-maker.ts'
import { getGPSFromFile, makeImageFromPath } from './images.ts'
import { indexRecording } from './recordings.ts'
import { getInfosForFile } from './thumbs/infos.ts'
import {
  copyThumbFiles,
  duplicateThumbFolder,
  moveThumbFiles,
  moveThumbFolder,
  removeFileThumbs,
  removeFolderThumbs,
} from './thumbs/thumb-files.ts'
import { makeFolderCover, makeThumbForMedia, removeFolderCover } from './thumbs/thumbs.ts'

/** What the store asks of this room; the start sequence hands it over. */
export const mediaMaker: MediaMaker = {
  makeThumbForMedia,
  getInfosForFile,
  makeFolderCover,
  removeFolderCover,
  removeFileThumbs,
  removeFolderThumbs,
  duplicateThumbFolder,
  moveThumbFolder,
  copyThumbFiles,
  moveThumbFiles,
  makeImageFromPath,
  getGPSFromFile,
  indexRecording,
}
