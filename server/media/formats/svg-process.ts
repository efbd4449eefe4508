import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import type { Drawing } from './svg.ts'

process.once('message', async ({ source, size }: Drawing) => {
  // Opened by its path, a drawing may show what stands in the files around it.
  const picture = sharp(await readFile(source), { failOn: 'none' }).resize(size)
  process.send!(await picture.png({ compressionLevel: 1 }).toBuffer(), () => process.exit())
})
process.send!('ready')
