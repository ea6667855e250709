import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import type { Run, RunItem } from '../../../common/records/run.ts';
import type { Services } from '../../services.ts';
import type { OnThisPc } from '../../storage/on-this-pc.ts';
import { type ItemChoice, RunItemStore } from '../../storage/runs/run-item-store.ts';
import { RunStore } from './run-store.ts';
import { cutTexts, type Stop, stopKinds } from './why-ended.ts';

/** The name of the notes that hold what an agent says between its steps. */
export const updateNote = 'Update';

export type NewRunItem = Pick<RunItem, 'kind' | 'name' | 'data'> &
  Partial<Pick<RunItem, 'effectStatus'>> & {
    /** Unique among all items: a tool call is known again by it. */
    idemKey?: string;
  };
type RunChange = Partial<Omit<Run, 'id' | 'agentId'>>;

/** The journal of what agents did on this PC: one run for each turn, with its items in order. Other PCs have their own. */
export class RunService {
  readonly #runs: RunStore;
  readonly #items: RunItemStore;

  constructor(private readonly services: Pick<Services, 'db' | 'bus' | 'clock'>) {
    this.#runs = new RunStore(services.db);
    this.#items = new RunItemStore(services.db);
  }

  get(runId: string): Run | undefined {
    return this.#runs.get(runId);
  }

  /** The agent's newest runs. */
  list(agentId: string, limit: number): Run[] {
    return this.#runs.listByAgent(agentId, limit);
  }

  /** The same without the runs of split parts. */
  listTopLevel(agentId: string, limit: number, skip?: number): Run[] {
    return this.#runs.listByAgent(agentId, limit, { topLevel: true, skip });
  }

  /** How long agents have worked on these tasks in turns that began since then. */
  msOn(taskIds: readonly string[], since = 0): OnThisPc<number> {
    return this.#runs.msOn(taskIds, since, this.services.clock.now());
  }

  /** By part of a split: its runs, the oldest first. */
  listBySplit(splitIds: readonly string[]): Map<string, Run[]> {
    return this.#runs.listBySplit(splitIds);
  }

  modelUses(): Map<string, number> {
    return this.#runs.modelUses();
  }

  /** A long run holds many megabytes: say what you need of it. */
  items(runId: string, choice?: ItemChoice): RunItem[] {
    return this.#items.ofRun(runId, choice);
  }

  /** The run's calls that may or may not have had their effect. */
  unknownCalls(runId: string): RunItem[] {
    return this.#items.callsBy(runId, 'unknown');
  }

  /** The calls that reached beyond the company and went through. */
  effectiveCalls(runId: string): RunItem[] {
    return this.#items.callsBy(runId, 'confirmed');
  }

  /** What its newest calls were given and gave back, but for long texts. */
  shortTexts(runId: string): string[] {
    return this.#items.shortTexts(runId);
  }

  /** The notes of this name. */
  notes(runIds: readonly string[], name: string): RunItem[] {
    return this.#items.notesOf(runIds, name, 0);
  }

  /** What agents said between their steps, in these runs and after that time. */
  updates(runIds: readonly string[], after = 0): RunItem[] {
    return this.#items.notesOf(runIds, updateNote, after);
  }

  itemByKey(idemKey: string): RunItem | undefined {
    return this.#items.byKey(idemKey);
  }

  start(run: Pick<Run, 'agentId' | 'trigger'> & RunChange): Run {
    const startedAt = this.services.clock.now();
    return this.#save({ ...run, id: newId('run', startedAt), status: 'running', startedAt });
  }

  update(runId: string, change: RunChange): Run {
    return this.#save({ ...(this.get(runId) ?? refuseMissingRun(runId)), ...change });
  }

  /** A call that is still open may or may not have had its effect. Gives the number of such calls. */
  end(runId: string, change: RunChange & Pick<Run, 'status'>): number {
    return this.services.db.tx(() => {
      const unknown = this.#items.pendingToUnknown(runId);
      for (const item of unknown) this.#announce(item);
      this.update(runId, { ...change, endedAt: this.services.clock.now() });
      return unknown.length;
    });
  }

  item(runId: string, { effectStatus = 'none', ...fields }: NewRunItem): RunItem {
    const createdAt = this.services.clock.now();
    const item = this.#items.append({ ...fields, id: newId('ri', createdAt), runId, effectStatus, createdAt });
    return this.#announce(item ?? refuseMissingRun(runId));
  }

  /** `data` is merged into what the item holds. */
  updateItem(itemId: string, change: Partial<Pick<RunItem, 'data' | 'effectStatus'>>): void {
    const stored = this.#items.get(itemId);
    if (!stored) return;
    const item = { ...stored, ...change, data: { ...stored.data, ...change.data } };
    this.#items.update(item);
    this.#announce(item);
  }

  /** The turn is ending for good. Should the app end first, `reconcile` tells. */
  noteStop(runId: string, { kind }: Stop): void {
    if (this.get(runId)?.status === 'running') this.update(runId, { error: stopKinds[kind].text });
  }

  /** At start-up, before any turn: ends the runs that the last process left open. `stoppedIds`: those that were not to go on. */
  reconcile(): { unknownEffects: number; runIds: string[]; stoppedIds: string[] } {
    const runs = this.#runs.unfinished();
    let unknownEffects = 0;
    for (const { id, error = cutTexts.shutdown } of runs)
      unknownEffects += this.end(id, { status: 'interrupted', error });
    const idsOf = (some: Run[]) => some.map(({ id }) => id);
    return { unknownEffects, runIds: idsOf(runs), stoppedIds: idsOf(runs.filter(({ error }) => error !== undefined)) };
  }

  #save(changed: Run): Run {
    const run: Run = dropUndefined(changed);
    this.#runs.save(run);
    this.services.db.afterCommit(() => this.services.bus.emit('run.upserted', run));
    return run;
  }

  #announce(item: RunItem): RunItem {
    this.services.db.afterCommit(() => this.services.bus.emit('run.item', item));
    return item;
  }
}

function refuseMissingRun(runId: string): never {
  throw new OstrelError('not_found', 'This run does not exist.', { details: { runId } });
}
