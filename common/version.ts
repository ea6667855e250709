/**
 * Other PCs, the updater and the copies before an update tell versions apart by this alone: `releases.test.ts` says when it
 * has to be raised.
 */
export const appVersion = '0.3.63';
