import { expect, it, vi } from 'vitest'
import type { Sender } from '../api/browser-sender.ts'
import { createHttp, HttpError } from '../api/http.ts'
import { setupRequestDebugLogger } from './request-log.ts'

it('prints requests and what came of them, but none of their secrets', async () => {
  // Titles and lines land in one flat list, so the checks at the end cover both.
  const printed: unknown[] = []
  for (const print of ['log', 'groupCollapsed'] as const)
    vi.spyOn(console, print).mockImplementation((...line) => void printed.push(...line))
  const send: Sender = async (_address, { url }) => {
    if (url === 'lost') throw new HttpError('ERR_NETWORK')
    return { status: 200, headers: {}, data: { token: 'longtoken-1234567890' } }
  }
  const http = createHttp({ base_url: '/_api2', send })
  setupRequestDebugLogger(http)
  const headers = {
    Authorization: '{"token":"headertoken-123","token_path":"authors/ana","general_password":"hush"}',
  }
  const form = new FormData()
  form.append('fields', '{"$password":"hush"}')
  await http.post('authors/ana/_login', { $password: 'hush', deep: [{ new_password: 'hush' }] }, { headers })
  await http.post('upload', form, { headers: { Authorization: 'hush' } })
  // The logger only listens: the caller still gets the error.
  await expect(http.get('lost')).rejects.toMatchObject({ code: 'ERR_NETWORK' })

  const text = JSON.stringify(printed)
  expect(text).toContain('POST authors/ana/_login')
  expect(text).toContain('authors/ana')
  expect(text).toContain('headertoke...')
  expect(text).toContain('longtoken-...')
  expect(text).toContain('No response received')
  // Tokens keep ten characters, so `headertoken-123` may show `headertoke` but not the eleventh.
  expect(text).not.toMatch(/hush|headertoken-|longtoken-1/)
})
