import { liveList } from './live-list.ts';

/** What colleagues have brought all at once, and what waits for the owner's look. */
export const piles = liveList({ method: 'people.piles', reread: ['people.piles'] });
