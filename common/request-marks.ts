/**
 * Each request that changes something carries a mark of its own. Browsers and proxies send a request again when its
 * answer got lost, and by the mark the server knows it.
 */
export const mark_header = 'idempotency-key'
