import type { ContentPath } from '#common/records.ts'

type ToShell =
  | { type: 'open_external'; url: string }
  | { type: 'open_path'; absolute_path: string }
  | { type: 'open_path'; path: ContentPath }
  /** The question stands where the system has no dialog for folders. */
  | { type: 'get_path'; question: string }

/** The folder that somebody picked in the system's dialog. */
interface FromShell {
  type: 'new_path'
  path_to_content: string
}

declare global {
  interface Window {
    /** The bridge to the desktop program; browsers have none. */
    desktopAPI?: {
      send: (channel: 'toMain', message: ToShell) => void
      receive: (channel: 'fromMain', listener: (message: FromShell) => void) => void
      /** The windows and screens that can be filmed. */
      desktopCapturer?: (options: {
        types: ('window' | 'screen')[]
      }) => Promise<{ id: string; name: string }[]>
    }
  }
}

export function tellDesktop(message: ToShell) {
  window.desktopAPI?.send('toMain', message)
}

/** Shows a folder or file in the system's file manager. */
export function openInFinder({ absolute_path, path }: { absolute_path?: string; path?: ContentPath }) {
  if (absolute_path) tellDesktop({ type: 'open_path', absolute_path })
  else if (path) tellDesktop({ type: 'open_path', path })
}
