import { nextTick, type Ref } from 'vue'
import type { MetaFilename } from '#common/publications.ts'
import { root } from '@/core/root.ts'
import { scrollerOf } from '@/kit/layout/scroller-of.ts'
import type PanZoom3 from '../../viewport/PanZoom3.vue'
import { chapterParts } from './chapter-positions.ts'
import { notePlace } from './keep-place.ts'

/** Before a chapter that is shown, so that one sees where it begins. */
const MARGIN = 200

/** What people see of a book: it stays in place when the pages change, and goes to chapters. */
export function useBookPlace({
  preview,
  canvas,
}: {
  preview: Readonly<Ref<HTMLElement | null>>
  /** Absent where the whole page scrolls. */
  canvas: Readonly<Ref<InstanceType<typeof PanZoom3> | null>>
}) {
  const frame = (): Element | null => canvas.value?.$el ?? scrollerOf(preview.value!)
  const frameRect = () => frame()?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight)

  /** The frame's top left corner on the canvas, in pixels of the screen. */
  function corner() {
    const content = preview.value!.getBoundingClientRect()
    const { left, top } = frameRect()
    return { x: left - content.left, y: top - content.top }
  }

  return {
    /** Puts new pages in the place of the former ones. */
    exchange(former: HTMLElement | undefined, box: HTMLElement) {
      const howFarMoved = former && notePlace(former, frameRect())
      preview.value!.replaceChildren(box)
      if (!howFarMoved) return
      const { x, y } = howFarMoved(box)
      if (!x && !y) return
      const from = corner()
      if (canvas.value) canvas.value.scrollTo(from.x + x, from.y + y, { absolute: true })
      else (frame() ?? document.scrollingElement!).scrollBy(x, y)
    },

    /** Without a name, to the first page. Answers whether there is such a chapter. */
    async goTo(meta_filename?: MetaFilename) {
      await nextTick()
      const page = '.pagedjs_page'
      const part = meta_filename
        ? chapterParts(preview.value!).find(({ dataset }) => dataset.chapterMetaFilename === meta_filename)
        : preview.value!.querySelector(page)
      if (!part || !canvas.value) return Boolean(part)
      // A phone shows the page from edge to edge.
      const [target, margin] = root.is_mobile_view ? [part.closest(page)!, 0] : [part, MARGIN]
      const content = preview.value!.getBoundingClientRect()
      const { left, top, width } = target.getBoundingClientRect()
      const beside = Math.max(0, (frameRect().width - width) / 2) // a narrow window has no room for more
      const point = [left - content.left - Math.min(margin, beside), top - content.top - margin] as const
      canvas.value.scrollTo(...point, { duration: 1000, absolute: true })
      return true
    },
  }
}
