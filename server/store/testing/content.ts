import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Readable } from 'node:stream'
import { runtime } from '../../runtime.ts'
import { discard } from '../disk/patience.ts'

/** For tests: an empty content folder of the shipped settings, and its removal. */
export async function makeTestContent(root_fields = ''): Promise<() => Promise<void>> {
  const folder = await mkdtemp(path.join(tmpdir(), 'tresk-test-'))
  const settings = await readFile(new URL('../../../settings_base.json', import.meta.url), 'utf8')
  runtime.settings = JSON.parse(settings)
  runtime.pathToUserContent = path.join(folder, 'content')
  runtime.pathToCache = path.join(folder, 'work')
  await mkdir(runtime.pathToUserContent)
  await mkdir(runtime.pathToCache)
  await writeFile(path.join(runtime.pathToUserContent, 'meta.txt'), `tresk_version = "10"\n${root_fields}`)
  return () => discard(folder)
}

/** For tests: a request that uploads a file, as a browser sends it. */
export function upload(
  name: string,
  content: string | Buffer<ArrayBuffer>,
  fields?: object,
): IncomingMessage {
  const form = new FormData()
  if (fields) form.append(name, JSON.stringify(fields))
  form.append('file', new Blob([content]), name)
  const { headers, body } = new Response(form)
  return Object.assign(Readable.from(body!), {
    headers: { 'content-type': headers.get('content-type') },
    complete: true,
  }) as unknown as IncomingMessage
}

/** For tests: a request whose JSON body was read. */
export const sent = (body: object) => ({ body }) as unknown as IncomingMessage & { body: unknown }
