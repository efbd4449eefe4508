import { chromium } from 'playwright-core'
import { findBrowser } from '../../server/media/browser.ts'

/** Opens the installed Chromium; pages come from `browser.newPage()`. */
export const openBrowser = () =>
  chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox', '--ignore-certificate-errors'] })
