/*
 * Streams what an outside address answers into a file set aside, counting its bytes, and renames
 * that to the destination once it is complete. Timeout and hang-up share one abort signal, which
 * stops both the request and the writing. On failure the partial file is discarded and the first
 * cause is thrown.
 */
import { mkdir } from 'node:fs/promises'
import { STATUS_CODES } from 'node:http'
import type { Socket } from 'node:net'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { CodedError } from '#common/errors.ts'
import { asideIn, flushedStream } from '../disk/aside.ts'
import { whileThereIsRoom } from '../disk/free-space.ts'
import { discard, rename } from '../disk/patience.ts'
import { addhttp } from './links.ts'
import { askOutside } from './outside.ts'
import { MO } from './upload-form.ts'

export async function downloadFileFromUrl({
  url,
  destination_path,
  max_file_size_in_mo = 100,
  timeout_ms = 30_000,
  base_url,
  for_network = false,
  wanted_by,
}: {
  url: string
  destination_path: string
  max_file_size_in_mo?: number
  timeout_ms?: number
  /** The page that names the file: relative addresses are read from there. */
  base_url?: string
  /** Whoever wants the file sits in the school's network. */
  for_network?: boolean
  /** The connection of somebody who waits for it: thousands for those who have left would have others turned away. */
  wanted_by?: Socket
}): Promise<{ filename: string; size: number; path: string }> {
  const address = base_url ? new URL(url, base_url) : new URL(addhttp(url))
  const max_size = max_file_size_in_mo * MO
  const tooLarge = () =>
    new CodedError('file_size_limit_exceeded', 'File size limit exceeded', {
      upload_max_file_size_in_mo: max_file_size_in_mo,
    })
  const failed = new AbortController()
  const tooLong = () => failed.abort(new Error(`No answer within ${timeout_ms / 1000} seconds`))
  const timer = setTimeout(tooLong, timeout_ms)
  const leave = () => failed.abort(new CodedError('upload_aborted', 'Whoever wanted it has hung up'))
  // A socket that is already closed emits no further `close`, so the listener alone would miss it.
  if (wanted_by?.destroyed) leave()
  wanted_by?.once('close', leave)
  const aside = asideIn(path.dirname(destination_path))
  let size = 0
  try {
    const { status, headers, body } = await askOutside(address, { signal: failed.signal, for_network })
    if (status < 200 || status > 299) throw new Error(`HTTP ${status}: ${STATUS_CODES[status]}`)
    // Without this header the number is `NaN` and the comparison false, so the bytes are also
    // counted below.
    if (Number(headers['content-length']) > max_size) throw tooLarge()
    // Encyclopedias name the pages about their pictures like the pictures.
    const names_a_file = !/^(|\.html?)$/i.test(path.extname(address.pathname))
    // `/File:Cat.jpg` answered with HTML is refused, while `/about` and `/index.html` may be
    // stored as pages.
    if (names_a_file && headers['content-type']?.startsWith('text/html'))
      throw new CodedError('address_leads_to_page', `There is a page at ${address}, not a file`)
    // The whole body gets a new `timeout_ms`: by default 30 seconds for the answer, then 30 more.
    timer.refresh()

    await mkdir(path.dirname(destination_path), { recursive: true })
    const counted = async function* (chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        size += chunk.length
        // Checked before the chunk is passed on; exactly `max_size` bytes are still accepted.
        if (size > max_size) throw tooLarge()
        yield chunk
      }
    }
    const file = flushedStream(aside)
    await pipeline(body, counted, whileThereIsRoom(path.dirname(aside)), file, { signal: failed.signal })
    await rename(aside, destination_path)
  } catch (error) {
    // Read before `abort()`, which would set a reason of its own and hide the error. After a
    // timeout, the reason says more than the pipeline's general abort error.
    const cause = failed.signal.reason ?? error
    failed.abort()
    await discard(aside)
    throw cause
  } finally {
    clearTimeout(timer)
    // The connection may outlive the download, and would otherwise gather a listener for each.
    wanted_by?.off('close', leave)
  }
  // `/img/cat.jpg/` gives `cat.jpg`, and a bare host the fallback; percent signs stay encoded.
  const filename = address.pathname.split('/').findLast(Boolean) ?? 'downloaded-file'
  return { filename, size, path: destination_path }
}
