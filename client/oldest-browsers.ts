/** What the program is built for. `server/old-browsers.ts` tells people, by what these have and older ones lack. */
export const oldest_browsers = ['safari16', 'ios16', 'chrome111', 'edge111', 'firefox115']
