/*
 * After a build has written its output, compresses each script and style sheet with both Brotli
 * and gzip, and writes the results to `packed/br/` and `packed/gzip/` under the same relative
 * names.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import type { Plugin } from 'vite'

const ways = { br: promisify(brotliCompress), gzip: promisify(gzip) }

/** Puts smaller copies of scripts and sheets into `packed/`; without HTTPS, browsers only read the second kind. */
export const compressedFiles: Plugin = {
  name: 'compressed-files',
  apply: 'build',
  async writeBundle({ dir }, bundle) {
    const files = Object.values(bundle).filter(({ fileName }) => /\.(js|css)$/.test(fileName))
    await Promise.all(
      files.map(async (file) => {
        const text = file.type === 'chunk' ? file.code : file.source
        for (const [encoding, pack] of Object.entries(ways)) {
          const copy = path.join(dir!, 'packed', encoding, file.fileName)
          // File names can hold folders, so `assets/a.js` needs `packed/br/assets/` first;
          // `recursive` also accepts a folder that another file has already made.
          await mkdir(path.dirname(copy), { recursive: true })
          await writeFile(copy, await pack(text))
        }
      }),
    )
  },
}
