import { attempt } from '../../../common/attempt.ts';
import { isPlainObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import {
  extentOf,
  type KeptYes,
  type RequestChoice,
  type RequestNeed,
  type SecurityRequestView,
  type YesChoice,
} from '../../../common/records/security-request.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { KvStore } from '../../storage/kv-store.ts';
import type { GateRequest, StepFacts } from '../gate/gate-request.ts';
import { dependsOn, namesSameFiles, type RunPlace } from './run-places.ts';

export interface JudgedNeed extends RequestNeed {
  /** Kept to judge the step again when the settings change. */
  step?: StepFacts & Pick<GateRequest, 'replyTo'> & { runId?: string };
}

export interface SecurityRequest extends SecurityRequestView, JudgedNeed {
  more?: JudgedNeed[];
  taskId?: string;
  todoId?: string;
  fingerprint: string;
  /** The fingerprints of the step's needs, where it has several. */
  fingerprints?: string[];
  /** Trust AI mode would have let the step run. */
  bySecure?: true;
  /** Of a command. */
  runs?: RunPlace;
  /** The run that asked, on whichever PC. */
  askedBy?: string;
  /** An agent has changed what the command depends on: no yes to this question covers it any more. */
  isChanged?: true;
  /** Who has answered it. */
  answeredBy?: string;
  /** Why it was ended, though the person has not said no. */
  whyEnded?: string;
  /** What the person wrote with their answer. */
  said?: string;
}

/**
 * "opened": the settings allow it now. "spent": an equal step took the one "once". "waiting": no answer. "taken": another turn
 * has the work of the one that asked.
 */
type WaitOutcome = RequestChoice | 'opened' | 'spent' | EndedWait;

/** Why a step waits no longer, though nobody has answered. */
export type EndedWait = 'waiting' | 'taken' | 'changed';

/** A yes for the same step when it comes again. */
interface Grant {
  at: number;
  /** What the person answered, which says how long it holds (`extentOf`). */
  by: RequestChoice;
  runs?: RunPlace;
  /** Under which to-do: taken back there, it ends. */
  todoId?: string;
}

type Waiter = (outcome: WaitOutcome) => void;

const ns = 'security.approvals';
const maxPending = 100;
const mostRan = 500;

/** The requests that wait for the person, the steps waiting on them, and what a yes has left for later ones. */
export class PendingRequests {
  #pending = new Map<string, SecurityRequest>();
  #grants = new Map<string, Grant>();
  /** The commands that the owner let a turn run, which it may run again. */
  readonly #ran = new Map<string, Grant>();
  readonly #waiters = new Map<string, Set<Waiter>>();
  /** The run of each waiting step. */
  readonly #runs = new Map<Waiter, string>();

  constructor(
    private readonly kv: KvStore,
    private readonly clock: Clock,
  ) {
    this.reload();
  }

  reload(): void {
    const stored = (key: string): unknown[] => [attempt(() => this.kv.get(ns, key))].flat();
    const requests = stored('pending').filter(isRequest);
    this.#pending = new Map(requests.map((request) => [request.id, request]));
    this.#grants = new Map(
      stored('grants').flatMap((given) => {
        if (!isGrant(given)) return [];
        const [key, at, runs, by = 'once', todoId] = given;
        return [[key, { at, runs: runs ?? undefined, by, todoId }]];
      }),
    );
  }

  /** Oldest first. */
  list(): SecurityRequest[] {
    return [...this.#pending.values()].sort((a, b) => a.at - b.at);
  }

  get(id: string): SecurityRequest | undefined {
    return this.#pending.get(id);
  }

  find(agentId: string, fingerprint: string): SecurityRequest | undefined {
    return this.list().find((request) => request.agentId === agentId && request.fingerprint === fingerprint);
  }

  /** Gives the requests that were pushed out. */
  add(request: SecurityRequest): SecurityRequest[] {
    this.#pending.set(request.id, request);
    const removed = this.list().slice(0, -maxPending);
    for (const { id } of removed) {
      this.#pending.delete(id);
      this.release(id, 'waiting');
    }
    this.#save();
    return removed;
  }

  setTodo(id: string, todoId: string): void {
    const request = this.#pending.get(id);
    if (!request) return;
    request.todoId = todoId;
    this.#save();
  }

  /** Never rejects. */
  wait(id: string, timeoutMs: number, { signal, runId }: Pick<GateRequest, 'signal' | 'runId'>): Promise<WaitOutcome> {
    if (!this.#pending.has(id) || signal?.aborted) return Promise.resolve('waiting');
    return new Promise((resolve) => {
      const waiters = this.#waiters.get(id) ?? new Set();
      const end: Waiter = (outcome) => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', giveUp);
        waiters.delete(end);
        this.#runs.delete(end);
        if (waiters.size === 0) this.#waiters.delete(id);
        resolve(outcome);
      };
      const giveUp = () => end('waiting');
      const timer = setTimeout(giveUp, Math.max(0, timeoutMs)).unref();
      signal?.addEventListener('abort', giveUp);
      this.#waiters.set(id, waiters.add(end));
      if (runId) this.#runs.set(end, runId);
    });
  }

  /** The oldest request on which a step of the run waits. */
  heldBy(runId: string): SecurityRequest | undefined {
    const waits = ({ id }: SecurityRequest) =>
      [...(this.#waiters.get(id) ?? [])].some((end) => this.#runs.get(end) === runId);
    return this.list().find(waits);
  }

  isWaitedFor(id: string): boolean {
    return this.#waiters.has(id);
  }

  /** The requests stay. */
  endWaits(runId: string, outcome: EndedWait = 'waiting'): void {
    for (const [end, waitingRun] of this.#runs) if (waitingRun === runId) end(outcome);
  }

  settle(id: string, outcome: WaitOutcome): { request: SecurityRequest; waited: boolean } | undefined {
    const request = this.#pending.get(id);
    if (!request) return undefined;
    this.#pending.delete(id);
    const waited = this.#waiters.has(id);
    this.release(id, outcome, request.series ?? (outcome === 'free' && !request.more));
    this.#save();
    return { request, waited };
  }

  /** A yes for once goes to the step that has waited longest, unless it holds for all. */
  release(id: string, outcome: WaitOutcome, isForAll = false): void {
    for (const [place, end] of [...(this.#waiters.get(id) ?? [])].entries()) {
      end(extentOf(outcome)?.isForOne && place > 0 && !isForAll ? 'spent' : outcome);
    }
  }

  /** For the same step, when it comes again. */
  grant({ agentId, fingerprint, fingerprints = [fingerprint], ...request }: SecurityRequest, by: YesChoice): void {
    const { runs, isChanged, todoId } = request;
    if (isChanged || !keptYes(by)) return;
    for (const one of fingerprints)
      this.#grants.set(grantKey(agentId, one), { at: this.clock.now(), runs, by, todoId });
    this.#save();
  }

  /** The answer under that to-do was taken back. */
  takeBack(todoId: string): void {
    this.#endGrants(todoId);
    this.#endGrants(todoId, this.#ran);
    this.#save();
  }

  holdsGrant(agentId: string, fingerprint: string): boolean {
    return this.#holds(this.#grants.get(grantKey(agentId, fingerprint)));
  }

  noteRun(runId: string, { fingerprint, runs, isChanged, todoId }: SecurityRequest, by: YesChoice): void {
    if (!runs || isChanged) return;
    this.#ran.set(grantKey(runId, fingerprint), { at: this.clock.now(), runs, by, todoId });
    keepNewest(this.#ran, mostRan);
  }

  mayRunAgain(runId: string, fingerprint: string): boolean {
    return this.#holds(this.#ran.get(grantKey(runId, fingerprint)));
  }

  /** An agent changes these files, by their real paths: what was asked or allowed of commands that depend on them is over. */
  noteChange(paths: readonly string[], workspace: string): void {
    const isHit = ({ runs }: { runs?: RunPlace }, shared?: string) =>
      runs && paths.some((path) => dependsOn(runs, path, shared));
    const asked = this.list().filter((request) => !request.isChanged && isHit(request, workspace));
    const given = [...this.#grants].filter(([, grant]) => isHit(grant, workspace));
    for (const request of asked) request.isChanged = true;
    for (const [key] of given) this.#grants.delete(key);
    // What runs again unasked may load anything that lies below.
    for (const [key, grant] of this.#ran) if (isHit(grant)) this.#ran.delete(key);
    if (asked.length + given.length > 0) this.#save();
  }

  /** Lets the agent's steps through by its grants for these, and uses up those for one step. Gives what the person had clicked. */
  take(agentId: string, fingerprints: readonly string[]): string[] {
    const clicked = fingerprints.flatMap((fingerprint) => {
      const key = grantKey(agentId, fingerprint);
      const { by, todoId } = this.#grants.get(key) ?? {};
      if (extentOf(by)?.isForOne) {
        this.#grants.delete(key);
        // What else that one step needed may be open by now, and would be left for another.
        if (todoId) this.#endGrants(todoId);
      }
      return (by && keptYes(by)?.clicked) ?? [];
    });
    if (fingerprints.length > 0) this.#save();
    return [...new Set(clicked)];
  }

  /**
   * Takes out what can go with the agent to another PC: nobody here waits on it, and it needs nothing that only this one
   * knows. A yes stays: the person gave it for a step on this PC.
   */
  leave(agentId: string): SecurityRequest[] {
    const isFree = ({ id, forPeople, ...request }: SecurityRequest) =>
      request.agentId === agentId && !forPeople && !this.isWaitedFor(id);
    const requests = this.list().filter(isFree);
    for (const { id } of requests) this.#pending.delete(id);
    if (requests.length > 0) this.#save();
    // Which tabs are open there is another matter.
    return requests.map(({ ownTab: _, runs: __, ...request }) => ({
      ...withoutRun(request),
      askedBy: request.askedBy ?? request.step?.runId,
      ...(request.more && { more: request.more.map(withoutRun) }),
    }));
  }

  /** Gives those that it took. */
  takeUp(agentId: string, given: unknown, isOpen: (request: SecurityRequest) => boolean): SecurityRequest[] {
    const sent = (Array.isArray(given) ? given : []).filter(isRequest);
    const requests = sent.filter((request) => request.agentId === agentId && isOpen(request));
    for (const request of requests) this.#pending.set(request.id, request);
    if (requests.length > 0) this.#save();
    return requests;
  }

  #endGrants(todoId: string, given = this.#grants): void {
    for (const [key, grant] of given) if (grant.todoId === todoId) given.delete(key);
  }

  #holds(given: Grant | undefined): boolean {
    return given !== undefined && this.#isNow(given) && (!given.runs || namesSameFiles(given.runs));
  }

  #isNow({ at, by }: Grant): boolean {
    return Math.abs(this.clock.now() - at) <= (keptYes(by)?.forMs ?? 0);
  }

  /** When the write fails, memory holds the state until the next one. */
  #save(): void {
    const now = this.clock.now();
    this.#grants = new Map([...this.#grants].filter(([, given]) => this.#isNow(given)));
    const grants = [...this.#grants].map(([key, { at, runs, by, todoId }]) => [key, at, runs, by, todoId]);
    attempt(() => {
      this.kv.set(ns, 'pending', this.list(), now);
      this.kv.set(ns, 'grants', grants, now);
    });
  }
}

function withoutRun<Need extends JudgedNeed>(need: Need): Need {
  const { runId: _, ...step } = need.step ?? {};
  return need.step ? { ...need, step } : need;
}

/** `whose`: the agent's id, or the run's. */
function grantKey(whose: string, fingerprint: string): string {
  return `${whose}\0${fingerprint}`;
}

function isRequest(entry: unknown): entry is SecurityRequest {
  return isPlainObject(entry) && typeof entry.id === 'string' && typeof entry.fingerprint === 'string';
}

/** Nothing where the answer keeps none, or a later version gave it. */
function keptYes(by: RequestChoice): KeptYes | undefined {
  const kept = extentOf(by)?.kept;
  return kept === 'nothing' ? undefined : kept;
}

type StoredGrant = [key: string, at: number, runs?: RunPlace | null, by?: RequestChoice, todoId?: string];

function isGrant(given: unknown): given is StoredGrant {
  return Array.isArray(given) && typeof given[0] === 'string' && typeof given[1] === 'number';
}
