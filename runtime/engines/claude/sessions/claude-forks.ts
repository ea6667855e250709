import { randomUUID } from 'node:crypto';
import { keepNewest } from '../../../../common/keep-newest.ts';
import { samePath } from '../../../../machine/files/path-keys.ts';
import type { SessionRef } from '../../contract/engine-request.ts';
import type { ForkRequest } from '../../contract/session-requests.ts';
import type { ClaudeTranscripts } from './claude-transcripts.ts';
import type { ResumeTarget } from './session-ref.ts';
import { projectPrefix, resumeTarget, tierOf } from './session-ref.ts';

const maxPending = 200;

/** Claude Code forks a session only as it starts a turn, so a fork waits here for its first. */
export class ClaudeForks {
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
