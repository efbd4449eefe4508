/*
 * Groups the requests about the server as a whole: its storage path, logs, restart, network and
 * latest version. Most go through the shared `http` of the context; the check for reachability and
 * the question for the latest version use plain `fetch`, and so carry none of the headers that
 * `http` adds.
 */
import type { JournalFile } from '#common/records.ts'
import { app_infos } from '../page/app-infos.ts'
import { saveAs } from './downloads.ts'
import type { Context } from './context.ts'

/** The server itself. */
export function instanceRequests({ http, ask, answered }: Context) {
  return {
    /** Whether the server can be reached, whatever it answers. */
    isReachable: () =>
      fetch('/_client/build.js', {
        method: 'HEAD',
        cache: 'no-store',
        signal: AbortSignal.timeout(10_000),
      }).then(
        () => true,
        () => false,
      ),

    getStoragePath: async () =>
      (await ask(http.get<{ pathToUserContent: string }>('_storagePath'))).pathToUserContent,

    getLogs: async () => (await ask(http.get<{ logs: JournalFile[] }>('_logs'))).logs,

    async downloadLog({ filename }: { filename: string }) {
      // The name is encoded to stay one part of the address: `a/b` becomes `a%2Fb`. The file is
      // saved under the plain name.
      const { data } = await answered(
        http.get<Blob>(`_logs/${encodeURIComponent(filename)}`, { responseType: 'blob' }),
      )
      saveAs(data, filename)
    },

    async restartApp() {
      await ask(http.post('_restartApp'))
    },

    /** Asked of the product's own site, which learns nothing but the language. */
    async getLatestVersion({ language }: { language: string }): Promise<string | undefined> {
      const answer = await fetch(`${app_infos.sites.versions}?lang=${language}`, { cache: 'no-cache' })
      // Callers get an object with a code such as `HTTP 503`; a lost line rejects with the error
      // of `fetch` instead.
      if (!answer.ok) throw { code: `HTTP ${answer.status}` }
      return (await answer.json()).latest_stable_version
    },

    getLocalNetworkInfos: () =>
      ask(http.get<{ local_ips: string[]; protocol: string; port: number }>('_networkInfos')),
  }
}
