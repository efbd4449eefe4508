import type { NextFunction, Request, Response } from 'express'

/**
 * Ends requests whose body stops coming: a tablet that went out of reach would keep its socket and half a film here.
 * Once everything has arrived, a connection may stay silent, since long answers and downloads do.
 */
export const endSilentUploads =
  (patience_ms: number) => (req: Request, res: Response, next: NextFunction) => {
    if ('transfer-encoding' in req.headers || Number(req.headers['content-length']) > 0) {
      req.setTimeout(patience_ms)
      // many listen only once they have sent everything: a refusal would be lost with the connection
      const { shouldKeepAlive } = res
      res.shouldKeepAlive = true
      req.once('end', () => {
        req.setTimeout(0)
        res.shouldKeepAlive = shouldKeepAlive
      })
    }
    next()
  }
