import { mkdirSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import { systemErrorCode } from '../../../../common/errors.ts';
import { pathWithin, resolveRealPath } from '../../../../machine/files/real-path.ts';
import type { Services } from '../../../services.ts';
import { otherHomes } from '../../moves/home-pcs.ts';
import { identityOf } from '../mirror/folder-identity.ts';
import { deviceLabel } from '../mirror/mirror-host.ts';
import type { HomeWords } from './home-words.ts';

export type HomeHolderNeeds = Pick<
  Services,
  'clock' | 'log' | 'paths' | 'db' | 'kv' | 'numbers' | 'pcs' | 'security' | 'agents' | 'agentCore'
>;

export interface HomeFolder {
  agentId: string;
  /** As its agent's file has it. */
  home: string;
  /** Where that is on this PC. */
  root: string;
  /** Names the folder for all agents that share it. */
  key: string;
  id: string;
  /** Why it is not mirrored here, if it isn't. */
  why: string;
}

interface Recorded {
  home: string;
  /** Empty until the folder was found or made. */
  id: string;
  /** It had been there, and has gone. */
  lost?: string;
}

const namespace = 'sync.home.folder';

/**
 * Decides whether an agent's home project is mirrored on this PC. A folder that vanished or was replaced by another is never
 * taken for one whose files were deleted.
 */
export class HomeHolder {
  constructor(
    private readonly services: HomeHolderNeeds,
    private readonly words: HomeWords,
    /** The agent's folder is another one now. `isMoved`: its path is, too. */
    private readonly startOver: (agentId: string, isMoved: boolean) => void,
    private readonly rootOf: (home: string) => string,
  ) {}

  /** Nothing when the agent has no home project, or no other home. */
  look(agentId: string): HomeFolder | undefined {
    const home = attempt(() => this.services.agentCore.homes.stored(agentId));
    if (!home || otherHomes(this.services, agentId).length === 0) return undefined;
    const recorded = this.#recorded(agentId);
    if (recorded && recorded.home !== home) this.startOver(agentId, true);
    const known = recorded?.home === home ? recorded : { home, id: '' };
    const pc = deviceLabel(this.services, this.services.numbers.self()?.device ?? 0);
    const [next, why] = this.#evaluate(agentId, known, pc);
    if (JSON.stringify(next) !== JSON.stringify(recorded)) {
      this.services.db.tx(() => {
        if (next.id && next.id !== known.id) this.startOver(agentId, false);
        this.services.kv.set(namespace, agentId, next, this.services.clock.now());
      });
    }
    this.words.say(agentId, why);
    const root = this.rootOf(home);
    return { agentId, home, root, key: folderKey(root), id: next.id, why };
  }

  /** The folder as it was found last, while it is that very one. */
  current(agentId: string): HomeFolder | undefined {
    const { home, id, lost } = this.#recorded(agentId) ?? { home: '', id: '' };
    const root = this.rootOf(home);
    const isThat = id && !lost && identityOf(root) === id && this.services.agentCore.homes.stored(agentId) === home;
    return isThat ? { agentId, home, root, key: folderKey(root), id, why: '' } : undefined;
  }

  /** The path for which the agent's files are kept alike. */
  homeOf(agentId: string): string | undefined {
    return this.#recorded(agentId)?.home;
  }

  #recorded(agentId: string): Recorded | undefined {
    return this.services.kv.get<Recorded>(namespace, agentId);
  }

  #evaluate(agentId: string, known: Recorded, pc: string): [Recorded, why: string] {
    const { log } = this.services;
    const { home } = known;
    const root = this.rootOf(home);
    const problem = homeProblem(this.services, agentId, root, pc);
    if (problem) return [known, problem];
    const id = identityOf(root);
    if (id) {
      if (known.id && known.id !== id) {
        log.info('home project folder replaced', { agentId, home });
        this.words.tell(
          `${agentId}@${this.services.numbers.self()?.device}`,
          `${home} was replaced by another folder on ${pc}`,
        );
      }
      return [{ home, id }, ''];
    }
    if (known.lost) return [known, known.lost];
    if (known.id) {
      log.info('home project folder gone', { agentId, home });
      const lost = `${home} is no longer there on ${pc}`;
      return [{ home, id: '', lost }, lost];
    }
    if (attempt(() => statSync(root))) return [known, `${home} is a file on ${pc}`];
    if (!identityOf(dirname(root))) return [known, `the folder above ${home} does not exist on ${pc}`];
    try {
      mkdirSync(root);
      return [{ home, id: identityOf(root) ?? '' }, ''];
    } catch (error) {
      return [known, `${home} could not be made on ${pc} (${systemErrorCode(error) ?? 'error'})`];
    }
  }
}

function folderKey(home: string): string {
  const key = join(resolveRealPath(dirname(home)), basename(home));
  return process.platform === 'win32' || process.platform === 'darwin' ? key.toLowerCase() : key;
}

/** Why that folder cannot be the same on this PC and others, if it can't. `pc` is this PC's name. */
function homeProblem(
  { paths, security }: Pick<Services, 'paths' | 'security'>,
  agentId: string,
  home: string,
  pc: string,
): string | undefined {
  const isFolderPath = process.platform === 'win32' ? /^[a-z]:[\\/]/i.test(home) : /^\/(?!\/)/.test(home);
  if (!isFolderPath) return `${home} is no folder path on ${pc}`;
  if (dirname(home) === home || pathWithin(paths.data, home) || pathWithin(home, paths.data)) {
    return `${home} is no project folder on ${pc}`;
  }
  const step = { agentId, runId: undefined, capability: 'write', path: home, isFolder: true } as const;
  if (attempt(() => security.check(step)) === 'open') return undefined;
  return `changing files in ${home} is closed to me on ${pc}`;
}
