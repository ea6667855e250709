import { liveList } from '../../../data/live-list.ts';

/** The pages that agents keep in the company's folder. */
export const customPages = liveList({
  method: 'pages.list',
  read: (pages) => pages.map((page) => ({ id: page.name, ...page })),
  reread: ['pages.updated'],
});
