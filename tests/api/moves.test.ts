import { expect, test } from 'vitest'
import { listener, login, signUp } from '../support/api.ts'
import { startTestServer } from '../support/server.ts'

test('a project moves with its history, and whoever has it open follows', async () => {
  const server = await startTestServer()
  const teacher = await login(server.url)
  const pupil = await signUp(server.url, 'mia')
  const own = [pupil.credentials.token_path]
  for (const name of ['old', 'new'])
    await teacher.post('spaces/_create', { title: name, requested_slug: name, $status: 'public' })
  await teacher.post('spaces/old/projects/_create', {
    title: 'Robots',
    requested_slug: 'robots',
    $contributors: own,
  })
  const robots = 'spaces/old/projects/robots'
  await teacher.upload(`${robots}/_upload`, 'plan.txt', 'first')
  await teacher.patch(`${robots}/plan.txt.meta.txt`, { $content: 'second' })
  await teacher.post('chats/_create', {
    title: 'Talk',
    requested_slug: 'talk',
    linked_project_path: robots,
  })
  await pupil.patch(own[0]!, { projects_recently_edited: [robots, 'spaces/old/projects/other'] })

  const move = {
    path_to_destination_type: 'spaces/new/projects',
    remove_source: true,
    new_meta: { title: 'Machines' },
  }
  expect((await pupil.post(`${robots}/_copy`, move)).status).toBe(403)
  const window = await listener(server.url, [robots], pupil.credentials)
  const moved_to = 'spaces/new/projects/robots'
  expect((await teacher.post(`${robots}/_copy`, move)).body).toEqual({ copy_folder_path: moved_to })
  expect(await window.next(1)).toEqual([
    { name: 'folderRemoved', notice: { path_to_folder: robots, moved_to } },
  ])

  const { body } = await pupil.get(`${moved_to}/plan.txt.meta.txt`)
  expect([body.$content, body.$archives.map(({ content }: { content: string }) => content)]).toEqual([
    'second',
    ['first'],
  ])
  await expect.poll(async () => (await teacher.get('chats/talk')).body.linked_project_path).toBe(moved_to)
  await expect
    .poll(async () => (await pupil.get(own[0]!)).body.projects_recently_edited)
    .toEqual([moved_to, 'spaces/old/projects/other'])
  expect((await teacher.get(moved_to)).body.title).toBe('Machines')
  expect((await teacher.get('spaces/old/projects/_bin')).body.items).toEqual([])

  await teacher.post(`${moved_to}/_copy`, { remove_source: true, new_meta: { title: 'Robots again' } })
  expect((await teacher.get(moved_to)).body.title).toBe('Robots again')
  window.close()
  await server.stop()
})
