/** What only some browsers play, by the ending of its name. Old iPads would load it for ever. */
const doubtful: Record<string, string> = { webm: 'video/webm', weba: 'audio/webm', ogg: 'audio/ogg' }

export function canPlay(filename: string): boolean {
  const type = doubtful[filename.split('.').at(-1)!.toLowerCase()]
  return !type || document.createElement('video').canPlayType(type) !== ''
}
