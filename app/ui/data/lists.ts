// The lists that only some screens need. Read one with `list.use()`, or with its state by `useList(list)`.
import { dayMs } from '../../../common/time/durations.ts';
import { liveList } from './live-list.ts';

/** An app that comes or goes may work with one. */
const secretChanges = ['secrets.changed', 'apps.changed'] as const;

export const secretList = liveList({ method: 'secrets.list', reread: secretChanges });

export const secretGroupList = liveList({ method: 'secrets.groups', reread: secretChanges });

export const skillList = liveList({ method: 'skills.list', reread: ['skills.changed'] });

const endedShownMs = 30 * dayMs;

/** The paused ones too, and those that ended lately. */
export const scheduleList = liveList({
  method: 'schedules.list',
  params: () => ({ all: true, endedSince: Date.now() - endedShownMs }),
  upsert: ['schedule.upserted'],
  remove: ['schedule.removed'],
});

export const appList = liveList({ method: 'apps.list', reread: ['apps.changed'] });

export const appProblemList = liveList({
  method: 'apps.problems',
  read: (problems) => problems.map((problem) => ({ id: problem.text, ...problem })),
  reread: ['apps.problems', 'apps.changed'],
});

export const calendarSourceList = liveList({ method: 'calendar.sources', reread: ['calendar.sources'] });

export const spaceList = liveList({ method: 'spaces.list', upsert: ['space.upserted'] });

/** By the agent's id. */
export const openBrowserList = liveList({
  method: 'browser.list',
  read: (browsers) => browsers.map((browser) => ({ id: browser.agentId, ...browser })),
  reread: ['browser.sessions'],
});

/** Of all chats. One that ended stays in the list as "stopped". */
export const bridgeList = liveList({ method: 'bridges.list', upsert: ['bridge.upserted'] });
