import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import type { Drawing } from './svg.ts'

/** Enough for the largest pictures that are made; a few lines can ask for all that the machine has. */
const MOST_BYTES = 1_500_000_000
setInterval(() => process.memoryUsage.rss() > MOST_BYTES && process.exit(), 20)

process.once('message', async ({ source, size }: Drawing) => {
  // Opened by its path, a drawing may show what stands in the files around it.
  const picture = sharp(await readFile(source), { failOn: 'none' }).resize(size)
  process.send!(await picture.png({ compressionLevel: 1 }).toBuffer(), () => process.exit())
})
process.send!('ready')
