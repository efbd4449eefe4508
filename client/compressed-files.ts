import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress } from 'node:zlib'
import type { Plugin } from 'vite'

const compress = promisify(brotliCompress)

/** Puts a copy beside each hashed file that is a sixth smaller than what the server could compress on the way. */
export const compressedFiles: Plugin = {
  name: 'compressed-files',
  apply: 'build',
  async writeBundle({ dir }, bundle) {
    const files = Object.values(bundle).filter(({ fileName }) => /^assets\/.+\.(js|css)$/.test(fileName))
    await Promise.all(
      files.map(async (file) => {
        const text = file.type === 'chunk' ? file.code : file.source
        await writeFile(path.join(dir!, `${file.fileName}.br`), await compress(text))
      }),
    )
  },
}
