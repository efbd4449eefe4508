import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { lastSegment } from '../../common/paths.ts'
import type { ContentPath, Fields } from '../../common/records.ts'
import { useClass } from '../support/class.ts'

/** Devices without a line while their project moves or goes. */
const here = useClass()

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click()

async function moveToNextYear(project: ContentPath, fields: Fields = {}) {
  await here.admin.post('spaces/_create', { title: 'Next year', requested_slug: 'next', $status: 'public' })
  const move = { path_to_destination_type: 'spaces/next/projects', remove_source: true }
  const { body } = await here.admin.post(`${project}/_copy`, { ...move, ...fields })
  return body.copy_folder_path as ContentPath
}

/** An animation with one picture on the server, and three more that wait on a tablet. */
async function takePicturesOffline() {
  const project = await here.makeProject()
  const page = await here.openPanes(project, [{ type: 'capture', mode: 'stopmotion' }])
  await press(page, 'Take a photo')
  await page.locator('._pictureTile:not(.is--waiting)').waitFor()
  await page.context().setOffline(true)
  for (let count = 1; count <= 3; count++) {
    await press(page, 'Take a photo')
    await expect.poll(() => page.locator('._pictureTile').count()).toBe(count + 1)
  }
  return { project, page }
}

const listed = async (project: ContentPath) =>
  (await here.admin.get(`${project}/stopmotions/untitled`)).body.images_list?.length

test('pictures that were taken without a line follow their project, and spare the one that took its place', async () => {
  const { project, page } = await takePicturesOffline()
  const moved = await moveToNextYear(project)
  const title = lastSegment(project)
  await here.admin.post('spaces/class/projects/_create', {
    title,
    requested_slug: title,
    $status: 'public',
    $admins: 'everyone',
  })
  await here.admin.post(`${project}/stopmotions/_create`, { $admins: 'parent_contributors' })
  await page.context().setOffline(false)
  await page.waitForURL('**/+next/**')
  await expect.poll(() => listed(moved)).toBe(4)
  expect(await page.getByRole('alert').count()).toBe(0)
  expect(await listed(project)).toBeUndefined()
})

test('pictures whose animation was removed meanwhile are kept, and get a new one', async () => {
  const { project, page } = await takePicturesOffline()
  await here.admin.delete(`${project}/stopmotions/untitled`)
  await page.context().setOffline(false)
  await page.getByRole('button', { name: 'Put them here' }).waitFor()
  await page.screenshot({ path: '/tmp/wire5.png' })
  await press(page, 'Put them here')
  await expect.poll(() => listed(project)).toBe(3)
  await page.screenshot({ path: '/tmp/wire6.png' })
})
