/** The store of typed folders: what the rooms after this one may ask of it. */
export { copyFolder } from './folders/copy.ts'
export { heardNow, init as readDepartures } from './folders/departures.ts'
export { followFolders, whereIs, type Followed } from './folders/follow.ts'
export { importFolder } from './folders/import.ts'
export { moveFolder } from './folders/move.ts'
export {
  getFolder,
  getFoldersBySlugs,
  getFoldersCount,
  lookAtFolders,
  readFolderMeta,
} from './folders/read.ts'
export {
  getFolderBinContent,
  removeBinFolder,
  removeFolder,
  removeFolders,
  restoreFromBin,
} from './folders/remove.ts'
export { noteAccounts } from './folders/slugs.ts'
export { createFolder, updateFolder } from './folders/write.ts'
