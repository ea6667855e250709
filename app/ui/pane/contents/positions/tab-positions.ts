import type { TabPosition } from '../../../../../common/records/side-tabs.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { PositionThrottle } from './position-throttle.ts';

type Listener = (position: TabPosition) => void;

/** This page, towards the others. */
const ownId = Math.random().toString(36).slice(2, 12).padEnd(10, '0');
/** How far each tab is read or played, as somebody said last: here, in another window or on another PC. */
const latest = new Map<string, TabPosition>();
const listeners = new Map<string, Set<Listener>>();
const throttle = new PositionThrottle((position: TabPosition) => rpc.call('tabs.position', position).catch(() => {}));
let isStarted = false;

/** False where the page may not know. */
export function startPositions(): boolean {
  if (!canCall('tabs.position')) return false;
  if (isStarted) return true;
  isStarted = true;
  rpc.on('tabs.position', receive);
  rpc.onOpen(readAll);
  readAll();
  return true;
}

export function latestPosition(tab: string): TabPosition | undefined {
  return latest.get(tab);
}

export function reportPosition(tab: string, place: Pick<TabPosition, 'fraction' | 'time'>): void {
  const position = { ...place, tab, from: ownId };
  latest.set(tab, position);
  throttle.put(tab, position);
}

/** Hears of the others' positions. Gives what ends it. */
export function onTabPosition(tab: string, listener: Listener): () => void {
  const heard = listeners.get(tab) ?? new Set();
  listeners.set(tab, heard.add(listener));
  return () => {
    heard.delete(listener);
    if (heard.size === 0) listeners.delete(tab);
  };
}

function receive(position: TabPosition): void {
  if (position.from === ownId) return;
  latest.set(position.tab, position);
  for (const listener of listeners.get(position.tab) ?? []) listener(position);
}

function readAll(): void {
  rpc.call('tabs.positions').then(
    (positions) => {
      for (const position of positions) if (!latest.has(position.tab)) receive(position);
    },
    () => {},
  );
}
