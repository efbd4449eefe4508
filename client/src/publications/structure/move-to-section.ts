import { lastSegment } from '#common/paths.ts'
import { isPictureGround } from '#common/places.ts'
import type { SectionRecord } from '#common/publications.ts'
import type { ContentPath, Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { readNow } from '@/kit/saving/change-meta.ts'
import { changeList } from './change-list.ts'
import { unlistModule } from './modules.ts'

/**
 * Moves a module to another section, where it stands last. It is listed there before it leaves the former one, so that
 * it never gets lost. Of two who move it at once, the one who takes it off the former section wins.
 */
export async function moveToSection({
  module_path,
  from,
  to,
  sections,
}: {
  module_path: ContentPath
  from?: SectionRecord
  to: SectionRecord
  /** All of the publication. */
  sections: readonly SectionRecord[]
}) {
  const meta_filename = lastSegment(module_path)
  await changeList<string>({
    record: to,
    field: 'modules_list',
    step: (names) => (names.includes(meta_filename) ? undefined : [...names, meta_filename]),
  })
  if (from && !(await unlistModule({ section: from, meta_filename }))) {
    const others = sections.filter((section) => section !== to)
    if (await isListed(meta_filename, others)) {
      await unlistModule({ section: to, meta_filename })
      return
    }
  }
  // Pixels of a picture mean nothing on the earth, nor do degrees on a picture.
  if (isPictureGround(from?.map_baselayer) !== isPictureGround(to.map_baselayer))
    await telling(() => api.updateMeta({ path: module_path, new_meta: { location: {} } }))
}

/** As the sections are stored: those on the screen may not know yet what somebody else has just done. */
async function isListed(meta_filename: string, sections: readonly SectionRecord[]) {
  const stored = await Promise.all(sections.map(({ $path }) => readNow($path).catch((): Fields => ({}))))
  return stored.some(({ modules_list }) => (modules_list as string[] | undefined)?.includes(meta_filename))
}
