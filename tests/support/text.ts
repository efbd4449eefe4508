import type { Page } from 'playwright-core'
import { beforeAll, beforeEach } from 'vitest'
import type { ContentPath } from '../../common/records.ts'
import { signUp, type Visitor } from './api.ts'
import { visit } from './browser.ts'
import { addressOf, type Class } from './class.ts'

/** What stands in an editor, or in a text that is read. */
export const words = (page: Page) => page.locator('.ql-editor')
export const textOn = (page: Page) => words(page).innerText()

/** Begins to write in the text that a page shows last, with the cursor at its end. */
export async function beginToWrite(page: Page) {
  await page.getByRole('button', { name: 'Edit' }).last().click()
  await page.getByRole('toolbar').waitFor()
  await page.locator('.ql-editor:focus').waitFor()
}

/** Adds a task to a project, and answers with the path of its note, which all may write who contribute there. */
export async function addTask({ admin }: Class, project: ContentPath): Promise<ContentPath> {
  const list = { title: 'Tasks', requested_slug: 'tasks', $admins: 'parent_contributors', $status: 'public' }
  await admin.post(`${project}/notes_todo/_create`, list)
  const task = { title: 'Feed', state: 'todo' }
  const path = `${project}/notes_todo/tasks/_upload`
  return (await admin.upload(path, 'feed.txt', '<p>The sea.</p>', task)).body.uploaded_meta.$path
}

/** Begins to write the note of the only task of a project. */
export async function writeNote(here: Class, project: ContentPath, who?: Visitor, url = here.server.url) {
  const page = await visit(here.browser, url + addressOf(project, { type: 'notes_todo' }), who)
  await page.getByRole('article').getByRole('button', { name: 'Open' }).click()
  await beginToWrite(page)
  return page
}

/** For each journey of a class a page of its own with a text in it, which `admin` and `ana` may write. */
export function useText(here: Class) {
  let ana: Visitor
  let place: string
  let text: string
  let texts = 0

  beforeAll(async () => {
    ana = await signUp(here.server.url, 'ana')
  })
  beforeEach(async () => {
    place = `story-${++texts}`
    const $admins = ['authors/admin', 'authors/ana']
    await here.admin.post('pages/_create', {
      title: place,
      requested_slug: place,
      $status: 'public',
      $admins,
    })
    const { body } = await here.admin.upload(`pages/${place}/_upload`, 'text.txt', '<p>The sea.</p>')
    text = body.uploaded_meta.$path
  })

  async function open(who?: Visitor, url = here.server.url) {
    const page = await visit(here.browser, `${url}/p/${place}`, who)
    await words(page).waitFor()
    return page
  }

  return {
    get ana() {
      return ana
    },
    /** The address of the page with the text. */
    get place() {
      return place
    },
    get text() {
      return text
    },
    stored: async (path = text) => String((await here.admin.get(path)).body.$content).replace(/<[^>]*>/g, ''),
    open,

    /** Opens the text for editing, with the cursor at its end. */
    async edit(who = here.admin, url = here.server.url) {
      const page = await open(who, url)
      await beginToWrite(page)
      return page
    },
  }
}
