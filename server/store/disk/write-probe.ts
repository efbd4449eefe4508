/*
 * Tries a folder out by making it with its parents, writing a small file there and discarding it,
 * so trouble shows before real work starts.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { writeWhole } from './aside.ts'
import { discard } from './patience.ts'

/** Fails when the folder can't be made or written in. */
export async function testWriteFileInFolder(folder_path: string) {
  await mkdir(folder_path, { recursive: true })
  const full_path = path.join(folder_path, '__test.txt')
  const now = new Date().toLocaleString()
  await writeWhole(full_path, `Test file created and immediately deleted by tresk while starting, on ${now}.`)
  await discard(full_path)
}
