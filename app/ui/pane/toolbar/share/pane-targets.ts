import { liveList } from '../../../data/live-list.ts';

/** The people whose panes a tab can be put into, the one at this window first. */
export const paneTargets = liveList({
  method: 'pane.targets',
  reread: ['device.upserted', 'person.upserted', 'person.removed'],
});
