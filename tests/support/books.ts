/*
 * Makes publications through the API for tests that need a book with chapters. `makeBook` creates
 * the book, uploads the text of each chapter before the chapter that refers to it, and last sets
 * their order.
 */
import type { ChapterRecord } from '../../common/publications.ts'
import type { ContentPath, Fields } from '../../common/records.ts'
import type { Visitor } from './api.ts'

/** Chapters whose text is given get a file for it. */
type NewChapter = Partial<ChapterRecord> & { text?: string }

/**
 * Counts across calls, so that titles differ although the requested slug stays the same. The real
 * folder is therefore read from the answer.
 */
let books = 0

/** Makes a book in a project, at each call another one. */
export async function makeBook(admin: Visitor, project: ContentPath, chapters: NewChapter[] = []) {
  const { body } = await admin.post(`${project}/publications/_create`, {
    ...{ title: `Book ${++books}`, requested_slug: 'book', template: 'edition', $status: 'public' },
    ...{ $admins: 'parent_contributors', layout_mode: 'print', page_width: 148, page_height: 210 },
  })
  const folder: string = body.new_folder_slug
  const path = `${project}/publications/${folder}`

  const addText = async (text: string, fields: Fields = {}): Promise<string> =>
    (await admin.upload(`${path}/_upload`, 'text.md', text, { content_type: 'markdown', ...fields })).body
      .meta_filename

  const names: string[] = []
  // One at a time, so that `names` keeps the order of the chapters given. An empty text still gets
  // a file; only `undefined` gets none.
  for (const { text, ...fields } of chapters) {
    const main_text_meta = text === undefined ? undefined : await addText(text)
    const made = await admin.post(`${path}/_upload`, { ...fields, main_text_meta })
    names.push(made.body.meta_filename)
  }
  await admin.patch(path, { sections_list: names.map((meta_filename) => ({ meta_filename })) })
  return { path, folder, chapters: names, addText }
}
