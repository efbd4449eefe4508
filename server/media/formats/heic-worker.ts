/*
 * Decodes one HEIC photo and posts its pixels to the parent thread.
 */
import { readFile } from 'node:fs/promises'
import { parentPort, workerData } from 'node:worker_threads'
import decode from 'heic-decode'

const pixels = await decode({ buffer: await readFile(workerData) })
// Listing the buffer moves it instead of copying.
parentPort!.postMessage(pixels, [pixels.data.buffer as ArrayBuffer])
