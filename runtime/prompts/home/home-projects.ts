import { keepNewest } from '../../../common/keep-newest.ts';
import type { HomeState } from '../../../common/records/agent-folder-info.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';
import { sigOf } from '../../../machine/files/read-text-file.ts';
import { type UnseenText, unseenAmong } from '../../security/gate/whose-files.ts';
import type { Services } from '../../services.ts';
import { agentManifestPath, isAgentFolderName } from '../../storage/agent-folder.ts';
import { readManifest } from '../agent-core/agent-manifest.ts';
import { type SkillScan, scanSkills } from '../skills/scan-skills.ts';
import { checkHome, resolveHomeFolder } from './home-folder.ts';
import { type InstructionFile, readInstructionFiles } from './instruction-files.ts';

const lifeMs = 10 * minuteMs;
const maxFolders = 32;

const stateLifeMs = 30 * secondMs;

interface KnownHome {
  /** Of the `agent.json` it was read from. */
  sig: string;
  home?: string;
  checked?: { at: number; state: HomeState };
}

/** The folders where agents' turns start, and what other tools have left there to read. Only `resolve` throws. */
export class HomeProjects {
  readonly #known = new Map<string, KnownHome>();
  readonly #skills: FolderCache<SkillScan>;

  constructor(
    private readonly services: Pick<Services, 'paths' | 'clock' | 'kv' | 'runs'>,
    findSkills = projectSkills,
  ) {
    this.#skills = new FolderCache(services.clock, findSkills);
  }

  resolve(text: string): string | undefined {
    return resolveHomeFolder(text, this.services.paths.workspace);
  }

  stored(agentId: string): string | undefined {
    return this.#current(agentId)?.home;
  }

  state(agentId: string): HomeState | undefined {
    const known = this.#current(agentId);
    if (!known?.home) return undefined;
    const at = this.services.clock.now();
    if (!known.checked || at - known.checked.at >= stateLifeMs) {
      known.checked = { at, state: checkHome(known.home, this.services.paths.workspace) };
    }
    return { ...known.checked.state };
  }

  /** Where a turn starts, unless its task has a worktree; nothing means the workspace. */
  usable(agentId: string): string | undefined {
    const state = this.state(agentId);
    return state?.problem ? undefined : state?.path;
  }

  skillsIn(folder: string): SkillScan {
    const found = this.#skills.get(folder);
    return { ...found, skills: this.#seen(found.skills) };
  }

  /** There are few places for them, so they are read anew: what the person corrects holds from the next turn on. */
  instructionsIn(folder: string): InstructionFile[] {
    return this.#seen(readInstructionFiles(folder));
  }

  /** What was found there, but is no instruction before the owner has read it. */
  unseenIn(folder: string): UnseenText[] {
    const found = [...readInstructionFiles(folder), ...this.#skills.get(folder).skills];
    return unseenAmong(
      this.services,
      found.map(({ file }) => file),
    );
  }

  #seen<Found extends { file: string }>(found: readonly Found[]): Found[] {
    const files = found.map(({ file }) => file);
    const unseen = new Set(unseenAmong(this.services, files).map(({ path }) => path));
    return found.filter(({ file }) => !unseen.has(file));
  }

  /** Says whether the home is another than the one read before. */
  reread(agentId: string): boolean {
    const before = this.#known.get(agentId)?.home;
    this.forget(agentId);
    return this.stored(agentId) !== before;
  }

  forget(agentId: string): void {
    const home = this.#known.get(agentId)?.home;
    this.#known.delete(agentId);
    if (home) this.#skills.forget(home);
  }

  #current(agentId: string): KnownHome | undefined {
    const { data } = this.services.paths;
    const sig = isAgentFolderName(agentId) && sigOf(agentManifestPath(data, agentId));
    if (!sig) this.forget(agentId);
    else if (this.#known.get(agentId)?.sig !== sig)
      this.#known.set(agentId, { sig, home: readManifest(data, agentId)?.home });
    return this.#known.get(agentId);
  }
}

/** Keeps what was found in a folder for some minutes, so that not every turn searches a large repository. */
class FolderCache<Found> {
  readonly #entries = new Map<string, { at: number; found: Found }>();

  constructor(
    private readonly clock: Clock,
    private readonly search: (folder: string) => Found,
  ) {}

  get(folder: string): Found {
    const at = this.clock.now();
    const kept = this.#entries.get(pathKey(folder));
    if (kept && at - kept.at < lifeMs) return kept.found;
    const found = this.search(folder);
    this.forget(folder);
    this.#entries.set(pathKey(folder), { at, found });
    keepNewest(this.#entries, maxFolders);
    return found;
  }

  forget(folder: string): void {
    this.#entries.delete(pathKey(folder));
  }
}

function projectSkills(folder: string): SkillScan {
  const limits = { maxDepth: 4, maxFolders: 1000, maxSkills: 100, maxBytes: 256 * 1024 };
  return scanSkills(folder, { ...limits, authority: 'external', describe: true });
}
