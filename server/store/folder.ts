/** The store of typed folders: what the rooms after this one may ask of it. */
export { getFolder, getFolders, getFoldersBySlugs, getFoldersCount } from './folders/read.ts'
export { createFolder, updateFolder, type AdminFields } from './folders/write.ts'
