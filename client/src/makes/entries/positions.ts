export type Position = 'alone' | 'first' | 'inbetween' | 'last'

/** Where an entry stands in its list; places are counted from 0. */
export function positionOf(place: number, length: number): Position {
  if (length === 1) return 'alone'
  if (place === 0) return 'first'
  return place === length - 1 ? 'last' : 'inbetween'
}

export const isFirst = (position: Position) => position === 'alone' || position === 'first'
export const isLast = (position: Position) => position === 'alone' || position === 'last'
