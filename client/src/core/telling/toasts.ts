import { reactive } from 'vue'

export interface Toast {
  id: number
  kind: 'error' | 'success' | 'log'
  message: string
  delay: number
  closeLogOnClick: boolean
}

interface Options {
  /** Milliseconds on screen. */
  delay?: number
  closeLogOnClick?: boolean
}

const MOST_AT_ONCE = 12

/** The notices on screen, oldest first. */
export const toasts = reactive<Toast[]>([])
const waiting: Toast[] = []
let count = 0

function show(kind: Toast['kind'], message: string, { delay = 4000, closeLogOnClick = true }: Options = {}) {
  // What says the same and more takes its place: a refusal is told at once, and why something failed right after.
  const lines = String(message).split('\n')
  for (const former of [...toasts]) if (lines.includes(former.message)) closeToast(former.id)
  waiting.push({ id: ++count, kind, message: String(message), delay, closeLogOnClick })
  fill()
}

function fill() {
  while (toasts.length < MOST_AT_ONCE && waiting.length) {
    const next = waiting.shift()!
    toasts.push(next)
    setTimeout(() => closeToast(next.id), next.delay)
  }
}

export function closeToast(id: number) {
  const place = toasts.findIndex((toast) => toast.id === id)
  if (place !== -1) toasts.splice(place, 1)
  fill()
}

/** Short notices in a corner of the page: plain text, in which line breaks show. */
export const toast = {
  error: (message: string, options?: Options) => show('error', message, options),
  success: (message: string, options?: Options) => show('success', message, options),
  log: (message: string, options?: Options) => show('log', message, options),
}
