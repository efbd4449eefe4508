/**
 * Each request but a GET carries a mark of its own. Browsers and proxies send a request again when its answer got lost, and
 * by the mark the server knows it. Pages of other sites can't send one.
 */
export const mark_header = 'idempotency-key'
