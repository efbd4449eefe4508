import type { ContentPath, FolderRecord } from '#common/records.ts'
import { covers_in_window, makeRelativeURLFromThumbs } from '../medias/media-urls.ts'
import { storedToken } from './stored-login.ts'

const TIME_TO_START = 20_000

/** Whose login the page sent with its own requests. */
let asked_by = ''

/** The covers, too, arrive while the program starts. */
export async function showFirstAnswers() {
  asked_by = storedToken()?.token ?? ''
  setTimeout(() => (window.first_answers = undefined), TIME_TO_START)
  const spaces = (await window.first_answers?.spaces)?.data as FolderRecord[] | undefined
  for (const { $path, $cover } of spaces?.slice(0, covers_in_window) ?? []) {
    const cover = makeRelativeURLFromThumbs({ $type: 'image', $path, $thumbs: $cover, resolution: 640 })
    if (cover) new Image().src = cover
  }
}

/** Each answer is for the first who asks with the login of then. It may be older than a change that follows it. */
export async function firstAnswer(path: ContentPath, token: string) {
  const { first_answers = {} } = window
  const answer = token === asked_by ? first_answers[path] : undefined
  delete first_answers[path]
  return answer
}
