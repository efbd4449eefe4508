import type { ContentPath, FolderRecord } from '#common/records.ts'
import { makeRelativeURLFromThumbs } from '../medias/media-urls.ts'
import { app_infos } from '../page/app-infos.ts'
import { sendByBrowser } from './browser-sender.ts'
import type { HttpAnswer } from './http.ts'
import { headerText, storedToken } from './stored-login.ts'

/** What the home page asks for first. */
const home = ['', 'spaces']
const covers_in_window = 8
const TIME_TO_START = 20_000

const answers = new Map<ContentPath, Promise<HttpAnswer | undefined>>()
let asked_by = ''

/** Tablets take a second to start the program: what its first screen shows arrives meanwhile. */
export async function askForHomePage() {
  if (app_infos.instance_meta.has_general_password) return
  const login = storedToken()
  asked_by = login?.token ?? ''
  for (const path of home) answers.set(path, ask(path, headerText({ ...login })))
  setTimeout(() => answers.clear(), TIME_TO_START)

  const spaces = await answers.get('spaces')
  for (const { $path, $cover } of (spaces?.data as FolderRecord[] | undefined)?.slice(0, covers_in_window) ??
    []) {
    const cover = makeRelativeURLFromThumbs({ $type: 'image', $path, $thumbs: $cover, resolution: 640 })
    if (cover) new Image().src = cover
  }
}

async function ask(url: ContentPath, Authorization: string) {
  const request = { method: 'GET', url, headers: { Authorization } } as const
  const answer = await sendByBrowser(`/_api2/${url}`, request).catch(() => undefined)
  return answer?.status === 200 ? answer : undefined
}

/** Each answer is for the first who asks with the login of then. It may be older than a change that follows it. */
export async function firstAnswer(path: ContentPath, token: string) {
  const answer = token === asked_by ? answers.get(path) : undefined
  answers.delete(path)
  return answer
}
