/*
 * Reads shared projects from another instance over plain `fetch`, and builds the addresses of
 * their medias without a request. The base address is worked out anew at each call, without its
 * trailing slashes.
 */
import type { ContentPath, FileRecord, FolderRecord } from '#common/records.ts'
import { app_infos } from '../page/app-infos.ts'

/** Another instance that offers medias to everybody. It is asked without anybody's login. */
const base_url = () => app_infos.resources_base_url.replace(/\/+$/, '')

async function ask<Answer>(path: string): Promise<Answer> {
  const answer = await fetch(`${base_url()}/_api2/${path}`, { credentials: 'omit' })
  // `fetch` resolves for a 404 or 500 too, so a refusal has to be made a rejection here.
  if (!answer.ok) throw new Error(`${path} answered ${answer.status}`)
  return answer.json()
}

export const getResourceProjects = () => ask<FolderRecord[]>('spaces/espace-ressource/projects')

export const getResourceProject = ({ path }: { path: ContentPath }) => ask<FolderRecord>(path)

export const resourceUrl = ({ project_path, file }: { project_path: ContentPath; file: FileRecord }) =>
  `${base_url()}/${project_path}/${file.$media_filename}`
