/*
 * Writes the benchmarks' spaces, projects, pictures and chats straight to the disk, without asking
 * a server. Each folder gets a `meta.txt` and each file a neighbour named after it with
 * `.meta.txt` added. Gallery 0 is the model for the others, so `makeGallery` has to run before
 * `copyGallery`, and its thumbnails must exist by then.
 */
import { cp, mkdir, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'
import sharp from 'sharp'

export const space = 'spaces/bench'
export const gallery = (number: number) => `${space}/projects/gallery-${number}`
/**
 * Ends the meta files written here. It starts without a line break, so the fields before it must
 * end with one.
 */
const date = '"$date_created" = 2026-09-01T08:00:00.000Z\n"$status" = "public"\n'

/** A picture with as much detail as a photo of a classroom. */
export function photo(width: number, height: number) {
  // The noise is made at an eighth of the size and enlarged, 80 by 60 for a picture of 640 by 480,
  // which gives soft patches instead of single-pixel grain. A side under 8 would come out as 0.
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const
  return sharp({
    create: { width: width >> 3, height: height >> 3, channels: 3, background: 'white', noise },
  })
    .resize(width, height)
    .jpeg({ quality: 90 })
    .toBuffer()
}

async function folder(content: string, content_path: string, fields: string) {
  const full_path = path.join(content, content_path)
  await mkdir(full_path, { recursive: true })
  await writeFile(path.join(full_path, 'meta.txt'), fields + date)
  return full_path
}

/** A space with as many projects as a school gathers in some years. */
export async function makeProjects(content: string, count: number) {
  await folder(content, space, 'title = "Bench"\n"$contributors" = "everyone"\n')
  for (let number = 0; number < count; number++) {
    const fields = `title = "Project ${number}"\ndescription = "What we did in week ${number}."\nkeywords = ["wood", "light"]\n`
    await folder(content, `${space}/projects/project-${number}`, `${fields}"$contributors" = "everyone"\n`)
  }
}

export async function makeGallery(content: string, count: number) {
  const full_path = await folder(content, gallery(0), 'title = "Gallery 0"\n"$contributors" = "everyone"\n')
  // Encoded once and written `count` times, so the photos differ only in name.
  const picture = await photo(640, 480)
  for (let number = 0; number < count; number++) {
    const name = path.join(full_path, `photo-${number}.jpg`)
    await writeFile(name, picture)
    const fields = `"$media_filename" = "photo-${number}.jpg"\n"$type" = "image"\ncaption = "Photo ${number}"\n`
    await writeFile(`${name}.meta.txt`, fields + date)
  }
}

export const topic = (number: number) => `chats/topic-${number}`

export async function makeTopic(content: string, number: number, count: number) {
  const full_path = await folder(content, topic(number), `title = "Topic ${number}"\n`)
  for (let message = 0; message < count; message++) {
    const name = `message-${message}.txt`
    await writeFile(path.join(full_path, name), '<p>Who brings the paint?</p>')
    const fields = `"$media_filename" = "${name}"\n"$type" = "text"\n"$authors" = ["authors/mia"]\n`
    await writeFile(path.join(full_path, `${name}.meta.txt`), fields + date)
  }
}

/** The same gallery under another name, its thumbnails included. */
export async function copyGallery(content: string, number: number) {
  // Thumbnails lie in a tree of their own that repeats the folder's path; the empty string stands
  // for the content itself.
  for (const place of ['', 'thumbs']) {
    const copy = path.join(content, place, gallery(number))
    await cp(path.join(content, place, gallery(0)), copy, { recursive: true, preserveTimestamps: true })
  }
  const meta = path.join(content, gallery(number), 'meta.txt')
  // Replaces the copied file, which still has the title of gallery 0. The other copies keep the
  // times of their sources, while this one gets the present.
  await writeFile(meta, `title = "Gallery ${number}"\n"$contributors" = "everyone"\n${date}`)
  await utimes(meta, new Date(), new Date())
}
