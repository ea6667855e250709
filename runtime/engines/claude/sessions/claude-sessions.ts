import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { keepNewest } from '../../../../common/keep-newest.ts';
import type { Account } from '../../../../common/records/account.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import { NativeSessionSeal, untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import type { EngineRequest, SessionRef } from '../../contract/engine-request.ts';
import type { ForkRequest, RebuildRequest } from '../../contract/session-requests.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import type { LeftProcess } from '../turn/left-process.ts';
import type { TurnOutcome } from '../turn/live-turn.ts';
import { ClaudeTranscripts } from './claude-transcripts.ts';
import { projectPrefix, type ResumeTarget, resumeTarget, tierOf } from './session-ref.ts';

const maxFolders = 500;
/** After its result, Claude Code soon has all of the turn in the transcript. */
const writtenMs = 500;

const maxPending = 200;

/** What the engine knows of its sessions between turns. */
export class ClaudeSessions {
  readonly transcripts: ClaudeTranscripts;
  readonly forks: ClaudeForks;
  readonly trust: NativeSessionSeal;
  /** By ref: the working folder in which it last ran. */
  readonly folders = new Map<string, string>();
  /** By ref: Claude Code goes on writing a transcript from its result line until it exits. */
  readonly #closing = new Map<string, Promise<unknown>>();
  /** By ref: the process that stays after its turn for a command, and the agent whose it is. */
  readonly #left = new Map<string, { agentId: string; process: LeftProcess }>();

  constructor(options: ClaudeOptions) {
    this.transcripts = new ClaudeTranscripts(options);
    this.forks = new ClaudeForks(this.transcripts);
    const locate = (account: Account, ref: string) => this.transcripts.transcriptOf(account, ref);
    // Nothing is sealed while a process writes, so one measure does.
    this.trust = new NativeSessionSeal('claude', options.managed, locate, 0);
  }

  async rebuild(request: RebuildRequest): Promise<SessionRef & { items: number }> {
    const made = await this.transcripts.rebuild(request);
    await this.trust.sealed(request.account, made.ref, await this.transcripts.cliVersion());
    return made;
  }

  async fork(request: ForkRequest): Promise<SessionRef> {
    const { account, parentRef } = request;
    if (this.leftOn(parentRef)) await sleep(writtenMs);
    else await this.closed(parentRef);
    if (!(await this.trust.trusted(account, parentRef))) throw new Error(untrustedSessionText);
    const fork = await this.forks.fork(request, this.folders.get(parentRef));
    this.trust.opened(account, fork.ref);
    return fork;
  }

  async delete(account: Account, ref: string): Promise<string> {
    // A command may run on for days, and its process writes once more as it ends.
    if (this.leftOn(ref)) void this.closed(ref).then(() => this.delete(account, ref));
    else await this.closed(ref);
    this.folders.delete(ref);
    this.trust.forget(account, ref);
    this.forks.drop(ref);
    return this.transcripts.delete(account, ref);
  }

  /** After a turn: the session is sealed once its process has exited. */
  ran(
    { account, cwd, agentId }: EngineRequest,
    ref: string,
    version: string | undefined,
    { exited, left }: Pick<TurnOutcome, 'exited' | 'left'>,
  ): void {
    if (left) {
      this.#left.set(ref, { agentId, process: left });
      void exited.then(() => this.#left.delete(ref));
    }
    this.folders.delete(ref);
    keepNewest(this.folders.set(ref, cwd), maxFolders);
    this.trust.opened(account, ref);
    const closing = exited
      .then(() => this.trust.sealed(account, ref, version))
      .finally(() => this.#closing.get(ref) === closing && this.#closing.delete(ref));
    this.#closing.set(ref, closing);
  }

  /** Whether commands run on in the session's last process. One that is ending is only waited for. */
  leftOn(ref: string): boolean {
    return (this.#left.get(ref)?.process.names.length ?? 0) > 0;
  }

  leftBy(agentId: string): string[] {
    return [...this.#left.values()].flatMap((left) => (left.agentId === agentId ? left.process.names : []));
  }

  /** Ends what runs on after its turn. Says how many commands that were. */
  async stopLeft(): Promise<number> {
    const left = [...this.#left.values()].map(({ process }) => ({ process, count: process.names.length }));
    await Promise.all(left.map(({ process }) => process.stop()));
    return left.reduce((sum, { count }) => sum + count, 0);
  }

  /** Until its process is gone, a transcript grows. */
  async closed(ref: string): Promise<void> {
    await this.#closing.get(ref);
  }

  async allClosed(): Promise<void> {
    await Promise.all(this.#closing.values());
  }
}

/** Claude Code forks a session only as it starts a turn, so a fork waits here for its first. */
class ClaudeForks {
  readonly #pending = new Map<string, ResumeTarget>();

  constructor(private readonly transcripts: Pick<ClaudeTranscripts, 'transcriptOf'>) {}

  async fork({ parentRef, account, cwd }: ForkRequest, parentCwd: string | undefined): Promise<SessionRef> {
    const tier = tierOf(parentRef);
    const path = await this.transcripts.transcriptOf(account, parentRef);
    // By its id, a session is found only from the folder in which it ran.
    const isElsewhere = !tier && !(parentCwd && samePath(parentCwd, cwd));
    if (!path && isElsewhere) throw new Error("the parent session's transcript was not found in this account's home");
    if (!path) throw new Error("the parent session's transcript is gone");
    const id = randomUUID();
    const ref = tier === 'project' ? projectPrefix + id : id;
    this.#pending.set(ref, { ...resumeTarget(isElsewhere ? path : parentRef), fork: id });
    keepNewest(this.#pending, maxPending);
    return { ref, generation: 1 };
  }

  target(ref: string): ResumeTarget {
    return this.#pending.get(ref) ?? resumeTarget(ref);
  }

  settle(ref: string, sessionId: string | undefined, ok: boolean): void {
    if (ok || sessionId === this.#pending.get(ref)?.fork) this.drop(ref);
  }

  drop(ref: string): void {
    this.#pending.delete(ref);
  }
}
