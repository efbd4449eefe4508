/**
 * A film stores brightness and two differences of colour in place of red, green and blue, and effects change it as it
 * is stored. These matrices for `feColorMatrix` go there and back, so that a preview can do the same.
 */

/** How much red and blue count for the brightness. */
interface Weights {
  red: number
  blue: number
}
const small_films: Weights = { red: 0.299, blue: 0.114 }
const large_films: Weights = { red: 0.2126, blue: 0.0722 }

/** Few films say how they store colours; players go by the size. */
const weightsOf = (height = 0) => (height < 720 ? small_films : large_films)

/** Rows of factors for red, green, blue and the opacity, and a constant. */
type Matrix = number[][]
const opacity = [0, 0, 0, 1, 0]

const BRIGHTNESS = { share: 219 / 255, zero: 16 / 255 }
const DIFFERENCE = { share: 224 / 255, zero: 128 / 255 }

function toStored({ red, blue }: Weights): Matrix {
  const brightness = [red, 1 - red - blue, blue]
  const difference = (part: number, weight: number) =>
    brightness.map(
      (other, place) => ((Number(place === part) - other) * DIFFERENCE.share) / (2 * (1 - weight)),
    )
  return [
    [...brightness.map((weight) => weight * BRIGHTNESS.share), 0, BRIGHTNESS.zero],
    [...difference(2, blue), 0, DIFFERENCE.zero],
    [...difference(0, red), 0, DIFFERENCE.zero],
    opacity,
  ]
}

function fromStored({ red, blue }: Weights): Matrix {
  const green = 1 - red - blue
  const to_blue = 2 * (1 - blue)
  const to_red = 2 * (1 - red)
  return [
    [0, to_red],
    [(-blue * to_blue) / green, (-red * to_red) / green],
    [to_blue, 0],
  ]
    .map(([by_blue, by_red]) => {
      const factors = [1 / BRIGHTNESS.share, by_blue! / DIFFERENCE.share, by_red! / DIFFERENCE.share]
      const zeros = [BRIGHTNESS.zero, DIFFERENCE.zero, DIFFERENCE.zero]
      return [...factors, 0, -factors.reduce((sum, factor, place) => sum + factor * zeros[place]!, 0)]
    })
    .concat([opacity])
}

const asText = (matrix: Matrix) => matrix.flat().join(' ')

/** Leaves only the brightness of a film of that height. */
export function greyMatrix(height?: number): string {
  const { red, blue } = weightsOf(height)
  const grey = [red, 1 - red - blue, blue, 0, 0]
  return asText([grey, grey, grey, opacity])
}

/** The ways to the stored colours of a film and back, and a colour as a layer over the film holds it. */
export function storedColours(height: number | undefined, layer: string) {
  const parts = [1, 3, 5].map((start) => parseInt(layer.slice(start, start + 2), 16) / 255)
  const stored = toStored(small_films)
    .slice(0, 3)
    .map((row) => 255 * row.reduce((sum, factor, place) => sum + factor * [...parts, 1, 1][place]!, 0))
  return {
    there: asText(toStored(weightsOf(height))),
    back: asText(fromStored(weightsOf(height))),
    layer: `rgb(${stored.join(' ')})`,
  }
}
