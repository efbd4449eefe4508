import { tellDesktop } from '@/core/page/desktop.ts'

/** In the desktop program, links to a new window open in the system's browser. */
export function openLinksInBrowser() {
  document.body.addEventListener('click', (event) => {
    const link = event.target instanceof Element && event.target.closest('a')
    if (!link || link.target !== '_blank' || link.hasAttribute('download')) return
    event.preventDefault()
    tellDesktop({ type: 'open_external', url: link.href })
  })
}
