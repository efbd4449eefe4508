/** Each bar is one frame: how loud it was, and whether it was recorded. */
export type Bar = [level: number, is_recorded: boolean]

interface Look {
  background: string
  /** The height of the loudest bar, as a share of the canvas. */
  share: number
  recorded: string
}

/** The newest bar stands at two thirds of the width, the older ones on its left. */
export const newestPlace = (width: number) => Math.floor(width * 0.66)

/** Adds a bar in front and forgets those that have left the canvas. */
export function addBar(bars: Bar[], bar: Bar, width: number) {
  bars.unshift(bar)
  bars.length = Math.min(bars.length, newestPlace(width) + 1)
}

export function drawBars(canvas: HTMLCanvasElement, bars: Bar[], { background, share, recorded }: Look) {
  const { width, height } = canvas
  const context = canvas.getContext('2d')!
  context.fillStyle = background
  context.fillRect(0, 0, width, height)
  context.lineWidth = 2
  // All lines of one colour are drawn at once.
  for (const colour of ['#bbb', recorded]) {
    context.strokeStyle = colour
    context.beginPath()
    if (colour !== recorded) {
      context.moveTo(0, height / 2)
      context.lineTo(width, height / 2)
    }
    for (const [place, [level, is_recorded]] of bars.entries()) {
      if (is_recorded !== (colour === recorded)) continue
      const x = newestPlace(width) - place
      const half = Math.max(2, level * height * share) / 2
      context.moveTo(x, height / 2 - half)
      context.lineTo(x, height / 2 + half)
    }
    context.stroke()
  }
}
