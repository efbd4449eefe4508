import { parentPath } from '#common/paths.ts'
import { positionOf } from '#common/places.ts'
import type { MetaFilename, ModuleType, ShapeType } from '#common/publications.ts'
import type { ContentPath, Fields, FileRecord, SourceMedia } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { prepareMediaForPublication } from '@/core/medias/publication-medias.ts'
import { getMediaInFolder } from '@/core/medias/source-medias.ts'
import { root } from '@/core/root.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { discard } from '../structure/modules.ts'
import { shapes } from './kinds.ts'

/** Where new modules go, and what each of them gets. */
export interface Destination {
  publication_path: ContentPath
  /** In `page_by_page` and `montage` every media has a module of its own. */
  context?: string
  pre_addtl_meta?: Fields
  /** Goes before what a module is made with. */
  post_addtl_meta?: Fields
}

/** What is known of a media that joins a publication; one that was just made may be known by its path alone. */
export type JoiningMedia = Pick<FileRecord, '$path' | '$type' | '$infos' | '$location'>

/** Where medias are kept that are made for a publication. */
export const homeOfNewMedias = (publication_path: ContentPath) =>
  root.publication_include_mode === 'link' ? parentPath(parentPath(publication_path)) : publication_path

/** What the client knows of medias that were just made. */
export const joiningMedias = (paths: ContentPath[]): JoiningMedia[] =>
  paths.map(($path) => getMediaInFolder({ path_to_source_media_meta: $path }) ?? { $path })

interface Creation extends Fields {
  module_type: ModuleType
  source_medias: SourceMedia[]
}

async function createModule(destination: Destination, creation: Creation): Promise<MetaFilename> {
  const { publication_path, pre_addtl_meta, post_addtl_meta } = destination
  const additional_meta = { requested_slug: 'module', ...pre_addtl_meta, ...creation, ...post_addtl_meta }
  const { meta_filename } = await telling(() => api.uploadFile({ path: publication_path, additional_meta }))
  return meta_filename
}

const hasOwnModules = ({ context }: Destination) => context === 'page_by_page' || context === 'montage'

/** One module with all the medias, or one for each of them. Each text is copied, so that it can be changed here. */
export async function createFromMedias(
  destination: Destination,
  medias: readonly JoiningMedia[],
): Promise<MetaFilename[]> {
  const { publication_path } = destination
  const source_medias: SourceMedia[] = []
  for (const { $path, $type } of medias)
    source_medias.push(
      await prepareMediaForPublication({
        path_to_source_media_meta: $path,
        publication_path,
        import_mode: $type === 'text' ? 'copy' : root.publication_include_mode,
      }),
    )
  if (!medias.length) return []
  if (!hasOwnModules(destination))
    return [await createModule(destination, { module_type: 'mosaic', source_medias, ...placeOf(medias[0]!) })]

  const made: MetaFilename[] = []
  try {
    for (const [turn, { $type, $infos }] of medias.entries()) {
      const height = Number(destination.pre_addtl_meta?.width) * ($infos?.ratio ?? NaN)
      const creation: Creation = {
        module_type: $type === 'text' ? 'text' : 'mosaic',
        source_medias: [source_medias[turn]!],
        ...(height && { height }),
      }
      made.push(await createModule(destination, creation))
    }
  } catch (error) {
    await discard({ publication_path, meta_filenames: made })
    throw error
  }
  return made
}

const placeOf = ({ $location }: JoiningMedia) => (positionOf($location) ? { location: $location } : {})

/** A media of the publication's own, in a module of its own. */
async function createWithOwnMedia(
  destination: Destination,
  {
    module_type,
    ...media
  }: { module_type: ModuleType; filename: string; content: string; additional_meta?: Fields },
): Promise<MetaFilename[]> {
  const { publication_path } = destination
  const { meta_filename } = await telling(() => api.uploadText({ path: publication_path, ...media }))
  try {
    return [await createModule(destination, { module_type, source_medias: [{ meta_filename }] })]
  } catch (error) {
    await discard({ publication_path, meta_filenames: [meta_filename] })
    throw error
  }
}

export const createText = (destination: Destination, content = '') =>
  createWithOwnMedia(destination, {
    module_type: destination.context === 'page_by_page' ? 'text' : 'mosaic',
    filename: `text-${Date.now()}.txt`,
    content,
  })

export const createEmbed = (destination: Destination, url: string) =>
  createWithOwnMedia(destination, {
    module_type: 'mosaic',
    filename: `url-${Date.now()}.txt`,
    content: url,
    additional_meta: { $type: 'url' },
  })

export const createTable = (destination: Destination) =>
  createWithOwnMedia(destination, {
    module_type: 'mosaic',
    filename: `table-${Date.now()}.json`,
    content: JSON.stringify([emptyRow(), emptyRow()], null, 4),
    additional_meta: { $type: 'table' },
  })

const emptyRow = () => [{ content: '' }, { content: '' }]

export const createShape = async (destination: Destination, module_type: ShapeType) => [
  await createModule(destination, { module_type, source_medias: [], ...shapes[module_type].fields }),
]
