const show = (...values: unknown[]) => console.log(...values)
const quiet = (..._values: unknown[]) => {}

export const dev = {
  init: (_flags: { debug: boolean; verbose: boolean; livereload: boolean }) => {},
  log: show,
  logapi: show,
  error: (...values: unknown[]) => console.error(...values),
  logfunction: quiet,
  logverbose: quiet,
  logpackets: quiet,
  logsockets: quiet,
  logrooms: quiet,
  space: () => {},
  isDebug: () => false,
  isLivereload: () => false,
}
