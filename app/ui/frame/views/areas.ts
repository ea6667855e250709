// The route table. An area whose `offered` says no has no place in the rail, the tab bar or the palette, and its
// addresses lead to the chats.

import { Lazy } from '../../controls/lazy.tsx';
import { settingUp } from '../../data/settings.ts';
import { canCall } from '../../foundation/link/session.ts';
import { limitedApp } from '../../foundation/platform.ts';
import type { Route } from '../../foundation/routes/route.ts';
import type { Area } from './view.ts';

export type AreaName = Exclude<Route['view'], 'chat'>;

interface LazyArea {
  code: Lazy<{ area: Area }>;
  offered(): boolean;
}

/** The chats are the first screen, and so not among these. */
export const lazyAreas: Record<Exclude<AreaName, 'chats'>, LazyArea> = {
  tasks: {
    code: new Lazy(() => import('../../tasks/tasks-area.tsx')),
    offered: () => settingUp() || canCall('tasks.list'),
  },
  calls: {
    code: new Lazy(() => import('../../calls/calls-area.tsx')),
    offered: () => !limitedApp && canCall('calls.recent'),
  },
  team: {
    code: new Lazy(() => import('../../team/team-area.tsx')),
    offered: () => true,
  },
  settings: {
    code: new Lazy(() => import('../../settings/settings-area.tsx')),
    // Its page "Devices" is for everybody. The list of pages itself would weigh on the first screen.
    offered: () => canCall('session.info'),
  },
};

export const areaTitles: Record<AreaName, string> = {
  tasks: 'Tasks',
  chats: 'Chats',
  calls: 'Calls',
  team: 'Team',
  settings: 'Settings',
};

export function areaOf({ view }: Route): AreaName {
  return view === 'chat' ? 'chats' : view;
}

/** A view under the route table asks `offeredAreas` in its place. */
export function isOffered(name: AreaName): boolean {
  return name === 'chats' || lazyAreas[name].offered();
}

/** Asks for the code of the route's area. True once it can be drawn, or never will be. */
export function isFetched(route: Route): boolean {
  const name = areaOf(route);
  if (name === 'chats') return true;
  const { code } = lazyAreas[name];
  return code.get() !== undefined || code.failed;
}
