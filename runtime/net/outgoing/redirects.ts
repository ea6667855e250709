/** The request belongs at another address. */
export function isMoved(status: number): boolean {
  return [301, 302, 307, 308].includes(status);
}

/** Moved, or answered by a page at another address, which is got with a GET. */
export function isRedirect(status: number): boolean {
  return status === 303 || isMoved(status);
}
