/*
 * Checks which handler the route table yields for a method and an address, without a server.
 * `find` splits the address as the routes expect it and takes the first route that fits, so the
 * rows also guard the order of the table. The checks that stand before a handler do not run here.
 */
import { expect, it } from 'vitest'
import * as file_bins from './files/bin.ts'
import * as files from './files/files.ts'
import * as folder_bins from './folders/bin.ts'
import * as folders from './folders/reads.ts'
import * as downloads from './downloads/downloads.ts'
import * as instance from './instance.ts'
import { segmentsOf } from './handling/place.ts'
import { passOn } from './handling/router.ts'
import { routes } from './routes.ts'

function find(method: string, address: string) {
  // The slash is added here, so the row with an empty address asks for `/`, the root folder.
  const segments = segmentsOf(`/${address}`)!
  return routes.find((route) => route.method === method && route.match(segments))?.handler
}

const space = 'spaces/s'
const project = `${space}/projects/p`

// `undefined` means that no route fits. Seven segments still fit `FOLDER/NAME`, six for the folder
// and one for the name; eight fit nothing.
it.each([
  ['GET', 'spaces', folders.getFolders],
  ['GET', `${space}/projects`, folders.getFolders],
  ['GET', '', folders.getFolder],
  ['GET', project, folders.getFolder],
  ['GET', `${space}/`, folders.getFolder],
  ['GET', `${space}/note.txt.meta.txt`, files.getFile],
  ['GET', `${space}/_bin`, file_bins.getFilesBin],
  ['GET', `${space}/projects/_bin`, folder_bins.getFolderBin],
  ['GET', `${project}/_public`, folders.getPublicFolder],
  ['GET', 'spaces.zip', downloads.downloadFolderType],
  ['GET', `${space}.zip`, downloads.downloadFolder],
  ['GET', `${space}/projects.zip`, downloads.downloadFolderType],
  ['GET', '_logs/2026.jsonl', instance.downloadLog],
  ['PATCH', '_users/x', instance.updateUser],
  ['DELETE', 'logo.png.meta.txt', files.removeFile],
  ['DELETE', `${project}/_bin/a.meta.txt`, file_bins.removeBinFile],
  ['DELETE', `${space}/projects/_bin/p`, folder_bins.removeBinFolder],
  ['GET', 'a/b/c/d/e/f/g', passOn],
  ['POST', project, undefined],
  ['GET', 'a/b/c/d/e/f/g/h', undefined],
])('%s %s', (method, address, handler) => expect(find(method, address)).toBe(handler))
