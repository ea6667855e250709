import { listen, together } from '../../controls/listen.ts';

const frameWatchLimits = {
  busyMs: 2000,
  windowMs: 3000,
  heartbeatMs: 2000,
  pingEveryMs: 1000,
  answerMs: 1000,
  lateMs: 500,
};

/** Trips once, when a frame that has answered before falls silent, or when it keeps the page's own thread busy. */
export function watchFrame(elementId: string, sendPing: (id: string) => void, onTrip: () => void) {
  const { heartbeatMs, pingEveryMs, answerMs, lateMs } = frameWatchLimits;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let silentSince: number | undefined;
  let [started, armed, pings] = [false, false, 0];

  function restart(): void {
    clearTimeout(timer);
    silentSince = undefined;
    armed = false;
    if (started && !document.hidden) ping();
  }

  function ping(): void {
    silentSince ??= performance.now();
    sendPing(`ot-ping-${++pings}`);
    const dueAt = performance.now() + answerMs;
    timer = setTimeout(() => check(dueAt), answerMs);
  }

  function check(dueAt: number): void {
    const now = performance.now();
    // A timer that comes late means that the computer slept, not the frame.
    if (now - dueAt > lateMs) silentSince = now;
    if (!armed || silentSince === undefined) return;
    if (now - silentSince >= heartbeatMs) trip();
    else ping();
  }

  function trip(): void {
    dispose();
    onTrip();
  }

  const dispose = together(listen(document, 'visibilitychange', restart), watchLongTasks(elementId, trip), () => {
    started = false;
    restart();
  });
  return {
    dispose,
    initialized() {
      if (started) return;
      started = true;
      restart();
    },
    alive() {
      if (silentSince === undefined) return;
      armed = true;
      silentSince = undefined;
      clearTimeout(timer);
      timer = setTimeout(ping, pingEveryMs);
    },
  };
}

function watchLongTasks(elementId: string, onBusy: () => void): (() => void) | undefined {
  if (!PerformanceObserver.supportedEntryTypes.includes('longtask')) return undefined;
  let tasks: { start: number; end: number }[] = [];
  const observer = new PerformanceObserver((list) => {
    for (const entry of list.getEntries()) {
      const containers: { containerId: string }[] = Reflect.get(entry, 'attribution') ?? [];
      if (!containers.some(({ containerId }) => containerId === elementId)) continue;
      const task = { start: entry.startTime, end: entry.startTime + entry.duration };
      const from = task.end - frameWatchLimits.windowMs;
      tasks = [...tasks.filter(({ end }) => end > from), task];
      const busyMs = tasks.reduce((sum, { start, end }) => sum + end - Math.max(start, from), 0);
      if (busyMs > frameWatchLimits.busyMs) return onBusy();
    }
  });
  observer.observe({ type: 'longtask' });
  return () => observer.disconnect();
}
