import { lastSegment } from '#common/paths.ts'
import type {
  MetaFilename,
  ModuleRecord,
  PublicationRecord,
  SectionEntry,
  SectionRecord,
} from '#common/publications.ts'
import type { Fields } from '#common/records.ts'
import { api } from '@/core/api.ts'
import { t } from '@/core/i18n/index.ts'
import { telling } from '@/core/telling/tell-failure.ts'
import { stepsBy } from '@/kit/lists/order.ts'
import { changeList, placeBefore } from './change-list.ts'
import { getSectionsList, getSectionsWithProps, type SectionsGroup } from './lookups.ts'
import { deleteModules, discard, duplicateModuleWithSourceMedias } from './modules.ts'

type Step = (entries: readonly SectionEntry[]) => readonly SectionEntry[] | undefined

const changeSections = (publication: PublicationRecord, group: SectionsGroup, step: Step) =>
  changeList({ record: publication, field: group, step })

const { insertBefore } = stepsBy(({ meta_filename }: SectionEntry) => meta_filename)
const namesOf = (entries: readonly SectionEntry[]) => entries.map(({ meta_filename }) => meta_filename)

/** The first free number after those known here, past one for each section that others have listed meanwhile. */
export function nextNumber(known: number, isTaken: (number: number) => boolean, listed = known) {
  let [number, others] = [known + 1, listed - known]
  while (isTaken(number) || others-- > 0) number++
  return number
}

/** Makes a section and lists it at that place among the stored ones, else last; resolves with its name. */
export async function createSection2({
  publication,
  group = 'sections_list',
  index = Infinity,
  additional_meta = {},
  titleAfter,
  make = () => uploadSection(publication, { section_title: titleAfter?.(), ...additional_meta }),
}: {
  publication: PublicationRecord
  group?: SectionsGroup
  index?: number
  additional_meta?: Fields
  /** Its title once so many are listed: a class that adds chapters in the same second gets no two of one name. */
  titleAfter?: (listed?: number) => string
  make?: () => Promise<MetaFilename>
}): Promise<MetaFilename> {
  const followers = namesOf(getSectionsList({ publication, group })).slice(index)
  const meta_filename = await make()
  let listed = 0
  await listSection({ publication, group, meta_filename }, (entries) => {
    listed = entries.length
    return insertBefore(
      { meta_filename },
      namesOf(entries)[placeBefore(namesOf(entries), followers)],
    )(entries)
  })
  const [before, section_title] = [titleAfter?.(), titleAfter?.(listed)]
  const path = `${publication.$path}/${meta_filename}`
  // should that fail, it only shares its name, or somebody has given it another
  if (section_title !== before)
    await api
      .updateMeta({ path, new_meta: { section_title }, known: { section_title: before } })
      .catch(() => {})
  return meta_filename
}

/**
 * Begins a list that is empty, or whose sections have lost their files, unless somebody else did so in the same moment.
 * Resolves with the name of the section that is there.
 */
export async function createFirstSection({
  publication,
  group = 'sections_list',
  additional_meta = {},
}: {
  publication: PublicationRecord
  group?: SectionsGroup
  additional_meta?: Fields
}): Promise<MetaFilename> {
  const gone = namesOf(getSectionsList({ publication, group }))
  const meta_filename = await uploadSection(publication, additional_meta)
  let first = meta_filename
  await listSection({ publication, group, meta_filename }, (entries) => {
    first = namesOf(entries).find((name) => !gone.includes(name)) ?? meta_filename
    return first === meta_filename ? [{ meta_filename }] : undefined
  })
  if (first !== meta_filename)
    await discard({ publication_path: publication.$path, meta_filenames: [meta_filename] })
  return first
}

async function uploadSection(publication: PublicationRecord, additional_meta: Fields) {
  const { meta_filename } = await telling(() => api.uploadFile({ path: publication.$path, additional_meta }))
  return meta_filename
}

async function listSection(
  {
    publication,
    group,
    meta_filename,
  }: { publication: PublicationRecord; group: SectionsGroup; meta_filename: string },
  step: Step,
) {
  try {
    await changeSections(publication, group, step)
  } catch (error) {
    await discard({ publication_path: publication.$path, meta_filenames: [meta_filename] })
    throw error
  }
}

/** Puts a copy right after a section, with copies of the modules given; resolves with its name. */
export async function duplicateSection2({
  publication,
  og_modules,
  section,
}: {
  publication: PublicationRecord
  og_modules: ModuleRecord[]
  section: SectionRecord
}): Promise<MetaFilename> {
  const modules_list: MetaFilename[] = []
  try {
    for (const og_module of og_modules)
      modules_list.push(await duplicateModuleWithSourceMedias({ og_module }))
    const names = namesOf(getSectionsList({ publication, group: 'sections_list' }))
    const new_meta = {
      section_title: `${t('copy_of')} ${section.section_title ?? ''}`.trim(),
      section_title_is_visible: null,
      section_description: null,
      modules_list,
    }
    return await createSection2({
      publication,
      index: names.indexOf(lastSegment(section.$path)) + 1,
      // By the server: the drawings of a view may be more than a new record can bring along.
      make: () => telling(() => api.copyFile({ path: section.$path, new_meta })),
    })
  } catch (error) {
    await discard({ publication_path: publication.$path, meta_filenames: modules_list })
    throw error
  }
}

/**
 * Takes a section off its list, then removes it with its modules, and with their texts and medias that nothing else there
 * shows: readers would still get them, and nobody could remove them any more.
 */
export async function removeSection2({
  publication,
  group,
  section,
}: {
  publication: PublicationRecord
  group: SectionsGroup
  section: SectionRecord
}) {
  const name = lastSegment(section.$path)
  await changeList({
    record: publication,
    field: group,
    step: (entries: readonly SectionEntry[]) =>
      namesOf(entries).includes(name)
        ? entries.filter(({ meta_filename }) => meta_filename !== name)
        : undefined,
    removes: true,
  })
  // A module that is being moved may stand in two sections for a moment.
  const kept = getSectionsWithProps({ publication, group }).flatMap((other) =>
    other.$path === section.$path ? [] : (other.modules_list ?? []),
  )
  const isOwn = (file: string) => section.modules_list?.includes(file) && !kept.includes(file)
  await deleteModules((publication.$files ?? []).filter(({ $path }) => isOwn(lastSegment($path))))
  await telling(() => api.deleteItems({ path: publication.$path, meta_filenames: [name] }))
}
