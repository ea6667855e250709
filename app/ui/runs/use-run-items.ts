import type { Signal } from '@preact/signals';
import { computed, signal } from '@preact/signals';
import { useEffect, useMemo } from 'preact/hooks';
import { errorText } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { together } from '../controls/listen.ts';
import { HeldEvents } from '../data/held-events.ts';
import { liveRuns } from '../data/organisation.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { failedWith } from '../foundation/link/rpc-error.ts';
import { session } from '../foundation/link/session.ts';
import { RunSteps } from './run-steps.ts';
import { watchAgentRuns } from './watch-agent-runs.ts';

interface KnownRun {
  steps?: RunSteps;
  error?: string;
}

const pollMs = 2000;

/** The last used stand last. A live run's steps only fill the wait for its next read. */
const runItemsCache = new Map<string, RunSteps>();
const liveItemsCache = new Map<string, RunSteps>();
/** With the words of the refusal. */
const refusedRuns = new Map<string, string>();

rpc.onOpen(() => {
  for (const cache of [runItemsCache, liveItemsCache, refusedRuns]) cache.clear();
});

/** The steps of a run, kept current while it is live; none while they are unknown. */
export function useRunItems(runId: string, agentId: string, live: boolean): KnownRun {
  const known = useMemo(
    () =>
      signal<KnownRun>({ steps: runItemsCache.get(runId) ?? liveItemsCache.get(runId), error: refusedRuns.get(runId) }),
    [runId],
  );
  useEffect(() => {
    const cached = runItemsCache.get(runId);
    if (!live && cached) return remember(runId, cached, false);
    if (live || !refusedRuns.has(runId)) return followRun(runId, agentId, live, known);
  }, [runId, live]);
  return known.value;
}

function followRun(runId: string, agentId: string, live: boolean, known: Signal<KnownRun>): () => void {
  const steps = known.peek().steps ?? new RunSteps();
  const events = new HeldEvents();
  const state = { reading: false, again: false, refused: false, left: false };

  async function readOnce(): Promise<void> {
    try {
      const items = await rpc.call('runs.items', { runId });
      if (state.left) return;
      steps.putAll(items);
      remember(runId, steps, live);
      known.value = { steps };
    } catch (error) {
      if (state.left) return;
      // A turn shows as live a moment before its run is stored.
      if (live && failedWith(error, 'not_found')) {
        known.value = { steps };
        return;
      }
      state.refused = failedWith(error, 'forbidden', 'not_found');
      if (state.refused && !live && refusedRuns.size < 500) refusedRuns.set(runId, errorText(error));
      known.value = { ...known.peek(), error: errorText(error) };
    }
  }

  async function read(): Promise<void> {
    state.again = true;
    if (state.reading) return;
    state.reading = true;
    while (state.again && !state.refused && !state.left) {
      state.again = false;
      await events.during(readOnce);
    }
    state.reading = false;
  }

  const hears = live && session.peek()?.kind !== 'person';
  const stop = together(
    hears && watchAgentRuns(agentId),
    hears && rpc.on('run.item', (item) => item.runId === runId && events.apply(() => steps.put(item))),
    live && !hears && onProgress(runId, read),
    // What a lost link kept from being read is read when it is back.
    rpc.onOpen(() => void ((live || known.peek().error) && read())),
    () => (state.left = true),
  );
  void read();
  return stop;
}

/** A colleague hears no items, only that the turn has moved on. */
function onProgress(runId: string, read: () => unknown): () => void {
  const progress = computed(() => {
    const run = liveRuns.value.find((one) => one.runId === runId);
    return `${run?.note}\n${run?.step}`;
  });
  let [seen, readAt] = [progress.peek(), Date.now()];
  let timer: ReturnType<typeof setTimeout> | undefined;

  function readNow(): void {
    [timer, readAt] = [undefined, Date.now()];
    read();
  }

  return together(
    progress.subscribe((now) => {
      if (now !== seen) timer ??= setTimeout(readNow, readAt + pollMs - Date.now());
      seen = now;
    }),
    () => clearTimeout(timer),
  );
}

function remember(runId: string, steps: RunSteps, live: boolean): void {
  const cache = live ? liveItemsCache : runItemsCache;
  cache.delete(runId);
  keepNewest(cache.set(runId, steps), live ? 20 : 60);
}
