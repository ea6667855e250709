import type { TabPosition } from '../../../../../common/records/side-tabs.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';

/** Sends the first value of each key at once, and the last one always. */
class PositionThrottle<Value> {
  readonly #waiting = new Map<string, Value | undefined>();

  constructor(
    private readonly send: (value: Value) => void,
    private readonly intervalMs = 300,
  ) {}

  put(key: string, value: Value): void {
    if (this.#waiting.has(key)) this.#waiting.set(key, value);
    else this.#sendNow(key, value);
  }

  #sendNow(key: string, value: Value): void {
    this.#waiting.set(key, undefined);
    this.send(value);
    setTimeout(() => {
      const next = this.#waiting.get(key);
      this.#waiting.delete(key);
      if (next !== undefined) this.#sendNow(key, next);
    }, this.intervalMs);
  }
}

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
