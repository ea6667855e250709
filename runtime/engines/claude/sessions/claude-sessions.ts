import { keepNewest } from '../../../../common/keep-newest.ts';
import type { Account } from '../../../../common/records/account.ts';
import { NativeSessionSeal, untrustedSessionText } from '../../cli/native-sessions/native-session-seal.ts';
import type { EngineRequest, SessionRef } from '../../contract/engine-request.ts';
import type { ForkRequest, RebuildRequest } from '../../contract/session-requests.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import { ClaudeForks } from './claude-forks.ts';
import { ClaudeTranscripts } from './claude-transcripts.ts';

const maxFolders = 500;

/** What the engine knows of its sessions between turns. */
export class ClaudeSessions {
  readonly transcripts: ClaudeTranscripts;
  readonly forks: ClaudeForks;
  readonly trust: NativeSessionSeal;
  /** By ref: the working folder in which it last ran. */
  readonly folders = new Map<string, string>();
  /** By ref: Claude Code goes on writing a transcript from its result line until it exits. */
  readonly #closing = new Map<string, Promise<unknown>>();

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
    await this.closed(parentRef);
    if (!(await this.trust.trusted(account, parentRef))) throw new Error(untrustedSessionText);
    const fork = await this.forks.fork(request, this.folders.get(parentRef));
    this.trust.opened(account, fork.ref);
    return fork;
  }

  async delete(account: Account, ref: string): Promise<string> {
    await this.closed(ref);
    this.folders.delete(ref);
    this.trust.forget(account, ref);
    this.forks.drop(ref);
    return this.transcripts.delete(account, ref);
  }

  /** After a turn: the session is sealed once its process has exited. */
  ran({ account, cwd }: EngineRequest, ref: string, version: string | undefined, exited: Promise<unknown>): void {
    this.folders.delete(ref);
    keepNewest(this.folders.set(ref, cwd), maxFolders);
    this.trust.opened(account, ref);
    const closing = exited
      .then(() => this.trust.sealed(account, ref, version))
      .finally(() => this.#closing.get(ref) === closing && this.#closing.delete(ref));
    this.#closing.set(ref, closing);
  }

  async closed(ref: string): Promise<void> {
    await this.#closing.get(ref);
  }

  async allClosed(): Promise<void> {
    await Promise.all(this.#closing.values());
  }
}
