/** What takes a line that waits for a connection back into the composer. The outbox brings it, once its code is there. */
export const outgoing: { takeBack?(lineId: string): void } = {};
