/*
 * Lets two people write in one text at the same moment in WebKit, and checks that both screens and
 * the stored file end with the same sentence. Where the engine is not installed, the test is
 * skipped and a line on the error output says so.
 */
import { writeSync } from 'node:fs'
import { expect, test } from 'vitest'
import { useClass } from '../support/class.ts'
import { useText } from '../support/text.ts'
import { has_webkit, openWebKit } from '../support/webkit.ts'

const here = useClass()
const story = useText(here)

// past the runner, which keeps what it skips to itself
if (!has_webkit)
  writeSync(2, "\nNot tried in Safari's engine: Debian has it as webkit2gtk-driver, to be used with xvfb.\n")

test.skipIf(!has_webkit)('two who write in one text in Safari keep their letters in order', async () => {
  const writers = await Promise.all([openWebKit(), openWebKit()])
  // Reads again and again until the value fits, as changes travel between the two with some delay.
  const eventually = <Value>(read: () => Value) => expect.poll(read)
  try {
    const wordsOf = (writer: (typeof writers)[0]) =>
      writer.run('return document.querySelector(".ql-editor")?.textContent')
    for (const writer of writers) {
      await writer.open(`${here.server.url}/p/${story.place}`, here.admin)
      await eventually(() => wordsOf(writer)).toBe('The sea.')
      await writer.run('[...document.querySelectorAll("button._edit, ._edit button")].at(-1).click()')
      // Keys typed before the editor has the focus would be lost.
      await eventually(() => writer.run('return document.activeElement.className')).toContain('ql-editor')
    }
    // One writes at the start while the other adds to the end, so each letter at the start shifts
    // the place of the other writer.
    await writers[1].run('getSelection().setPosition(document.querySelector(".ql-editor p"), 0)')
    const [end, start] = [
      ' It is deep and wide and cold and far away.',
      'Look at this, all of you, and be quiet: ',
    ]
    await Promise.all([writers[0].type(end), writers[1].type(start)])
    const whole = `${start}The sea.${end}`
    for (const writer of writers) await eventually(() => wordsOf(writer)).toBe(whole)
    await eventually(async () => (await here.admin.get(story.text)).body.$content).toBe(`<p>${whole}</p>`)
  } finally {
    await Promise.all(writers.map((writer) => writer.close()))
  }
})
