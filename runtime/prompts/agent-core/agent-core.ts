import { existsSync, mkdirSync } from 'node:fs';
import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { textPortion } from '../../../common/portion.ts';
import type { Agent } from '../../../common/records/agent.ts';
import {
  type AgentFolderInfo,
  type HomeState,
  humanTextMax,
  type SystemFileNotice,
} from '../../../common/records/agent-folder-info.ts';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { normalizeText } from '../../../common/text/normalize-text.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import { type OwnWrites, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import {
  agentFiles,
  agentFolderPath,
  agentHumanFile,
  agentSkillsDir,
  agentSystemFile,
  agentsDir,
  isAgentFolderName,
} from '../../storage/agent-folder.ts';
import { cameFromElsewhere } from '../../storage/arrived.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { moveAside } from '../../storage/text-files/rejected-file.ts';
import { HomeProjects } from '../home/home-projects.ts';
import { mainSkillProblems } from '../skills/main-skill-problems.ts';
import { AgentFolderWriter } from './agent-folder-writer.ts';
import { type AgentTexts, rewritten, textOfFile, textsIn, type Writer } from './others-text.ts';
import { systemNotice } from './system-notices.ts';

const limits = { maxBytes: 64 * 1024 };

/** By agent, until its folder is written. */
const firstTexts = 'agent-first-texts';

interface FirstTexts {
  instructions: string;
  home?: string;
}

type EditedPart = 'system' | 'human' | 'manifest' | 'skills' | 'all';

/** The agents' folders in the data folder. Their files are the truth, whoever wrote them and with whatever tool. */
export class AgentCore {
  readonly homes: HomeProjects;
  readonly #folders = new Map<string, AgentFolderWriter>();
  readonly #withoutFolder = new Map<string, SystemFileNotice>();
  #subscriptions: (() => void)[] = [];

  constructor(private readonly services: Services) {
    this.homes = new HomeProjects(services);
  }

  start(): { agents: number; notices: number } {
    const { paths, rootWatcher, bus, log } = this.services;
    mkdirSync(agentsDir(paths.data), { recursive: true, mode: 0o700 });
    this.#subscriptions = [
      rootWatcher.register(dataEntries.agents, ({ parts }) => this.#takeOutsideEdit(parts ?? [])),
      bus.on('ids.moved', () => {
        this.#folders.clear();
        this.#withoutFolder.clear();
      }),
      bus.on('agent.upserted', (agent) => {
        // The file comes from there too, with a home that may have changed in the same step.
        if (!cameFromElsewhere(agent)) this.#folderOf(agent.id)?.refreshManifest(agent);
      }),
    ];
    guarded(log, 'folders of new agents not written', () => this.#writeLeftFolders());
    const agents = this.#everyAgent();
    for (const { id } of agents) {
      this.#folderOf(id)?.system.begin();
      this.texts(id);
    }
    const counts = { agents: agents.length, notices: agents.filter(({ id }) => this.notice(id)).length };
    log.info('agent folders ready', counts);
    return counts;
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
  }

  folder(agentId: string): string {
    return agentFolderPath(this.services.paths.data, agentId);
  }

  /** Never throws: an agent without a usable file has the text read last, or none. */
  texts(agentId: string): AgentTexts {
    return textsIn(this.#file(agentId));
  }

  #file(agentId: string): string {
    const { rootWatcher, log, clock } = this.services;
    rootWatcher.ensure();
    const folder = this.#folderOf(agentId);
    if (folder || this.#withoutFolder.has(agentId)) return folder?.system.read() ?? '';
    this.#withoutFolder.set(agentId, systemNotice({ problem: 'no-folder', at: clock.now() }));
    log.warn('agent folder notice', { agentId, problem: 'no-folder' });
    this.#announce(agentId);
    return '';
  }

  /** `by`: whose text it replaces, or the agent that wrote it. */
  write(agentId: string, text: string, by: Writer = 'owner'): void {
    this.writeTexts(agentId, rewritten(this.texts(agentId), normalizeText(text), by));
  }

  writeTexts(agentId: string, texts: AgentTexts): void {
    if (!this.#requireFolder(agentId, 'instructions').system.write(textOfFile(texts))) return;
    this.#announce(agentId);
    this.services.db.afterCommit(() => this.services.bus.emit('knowledge.sharing', {}));
  }

  /** At once, as a file comes in from another of the owner's PCs. */
  cameIn(agentId: string): void {
    this.#folderOf(agentId)?.system.read(true);
  }

  inUse(agentId: string): boolean {
    return this.#folderOf(agentId)?.system.inUse ?? false;
  }

  /** As of the last `read` or `write`. */
  notice(agentId: string): SystemFileNotice | undefined {
    return this.#folderOf(agentId)?.system.notice ?? this.#withoutFolder.get(agentId);
  }

  /** Belongs into the transaction of a hire: what its folder is to hold outlasts a kill, and a disk that refuses it. */
  hiring(agentId: string, begins: FirstTexts): void {
    this.services.kv.set(firstTexts, agentId, begins, this.services.clock.now());
  }

  /** Writes a new agent's folder. The hire stands even when that fails; the next start tries again. */
  created(agent: Agent, instructions: string, home?: string): void {
    this.#folderOf(agent.id)?.writeFolder(agent, instructions, home);
    if (this.#folderOf(agent.id)?.system.inUse) this.services.kv.delete(firstTexts, agent.id);
  }

  #writeLeftFolders(): void {
    const { kv, paths } = this.services;
    for (const { key: id, value } of kv.list<FirstTexts>(firstTexts)) {
      const agent = this.services.agents.get(id);
      if (agent && value && !existsSync(agentSystemFile(paths.data, id)))
        this.created(agent, value.instructions, value.home);
      else kv.delete(firstTexts, id);
    }
  }

  human(agentId: string): string {
    return isAgentFolderName(agentId) ? readHumanFile(agentHumanFile(this.services.paths.data, agentId)) : '';
  }

  humanForPrompt(agentId: string): string {
    return isAgentFolderName(agentId) ? humanFileForPrompt(agentHumanFile(this.services.paths.data, agentId)) : '';
  }

  setHuman(agentId: string, text: string): string {
    const { agents, paths, rootWatcher } = this.services;
    this.#requireFolder(agents.require(agentId).id, 'a HUMAN.md');
    this.#save(agentId, 'The text', 'HUMAN.md', () =>
      writeHumanFile(agentHumanFile(paths.data, agentId), text, rootWatcher),
    );
    return this.human(agentId);
  }

  resolveHome(text: string): string | undefined {
    return this.homes.resolve(text);
  }

  /** A blank text, or none, clears the home. */
  setHome(agentId: string, text = ''): HomeState | undefined {
    const agent = this.services.agents.require(agentId);
    const folder = this.#requireFolder(agentId, 'a home project');
    const home = this.homes.resolve(text);
    if (home && agent.archivedAt !== undefined) {
      throw new OstrelError('conflict', 'Restore this agent first.', { details: { id: agentId } });
    }
    if (home !== this.homes.stored(agentId)) {
      this.homes.forget(agentId);
      this.#save(agentId, 'The home project', 'agent.json', () => folder.writeManifest(agent, home));
    }
    return this.homes.state(agentId);
  }

  mainSkills(agent: Agent): SkillInfo[] {
    return this.services.skills.mainFor(agent);
  }

  /** `full` is for the person on this PC: only they are told paths. */
  info(agentId: string, full: boolean): AgentFolderInfo {
    return agentFolderInfo(this.services, agentId, full);
  }

  #folderOf(agentId: string): AgentFolderWriter | undefined {
    if (!isAgentFolderName(agentId)) return undefined;
    const folder = this.#folders.get(agentId) ?? new AgentFolderWriter(this.services, agentId);
    this.#folders.set(agentId, folder);
    return folder;
  }

  #requireFolder(agentId: string, what: string): AgentFolderWriter {
    const folder = this.#folderOf(agentId);
    if (!folder) throw new OstrelError('conflict', `This agent has no agent folder, so it cannot have ${what}.`);
    return folder;
  }

  #save(agentId: string, what: string, file: string, write: () => void): void {
    try {
      write();
    } catch (error) {
      this.services.log.warn(`${file} not written`, { agentId, error: errorText(error) });
      throw new OstrelError(
        'unavailable',
        `${what} could not be saved: ${file} in the agent folder cannot be written.`,
      );
    }
    this.#announce(agentId);
  }

  #everyAgent(): Agent[] {
    return this.services.agents.list({ includeArchived: true, untouched: true });
  }

  #takeOutsideEdit([agentId, ...path]: readonly string[]): void {
    const part = editedPart(path);
    if (!part) return;
    if (agentId === undefined) {
      for (const agent of this.#everyAgent()) this.#reread(agent, part);
      return;
    }
    const agent = this.services.agents.get(agentId);
    if (agent) this.#reread(agent, part);
    // A folder moves when its agent gets a new id.
    else this.#folders.delete(agentId);
  }

  /**
   * A notice that names the whole folder also follows the app's own writes into it, so it is announced only when
   * a file really differs.
   */
  #reread(agent: Agent, part: EditedPart): void {
    const { skills, bus } = this.services;
    const folder = this.#folderOf(agent.id);
    if (!folder) return;
    const concerns = (each: EditedPart) => part === each || part === 'all';
    let changed = folder.filesChanged() || (part !== 'all' && part !== 'skills');
    if (concerns('system')) {
      // Whoever deletes the folder of an agent that has left means it.
      if (agent.archivedAt === undefined) folder.restore(agent);
      else folder.system.forgetLostText();
      this.texts(agent.id);
    }
    if (concerns('manifest')) this.homes.reread(agent.id);
    if (concerns('skills') && folder.skillsChanged()) {
      skills.invalidate();
      bus.emit('skills.changed', {});
      changed = true;
    }
    if (changed) this.#announce(agent.id);
  }

  #announce(agentId: string): void {
    const { db, bus } = this.services;
    this.#folders.get(agentId)?.filesChanged();
    db.afterCommit(() => bus.emit('agentCore.changed', { agentId }));
  }
}

/** The person's own lines to an agent, as far as they reach its prompt. An unusable file reads as empty. */
function readHumanFile(file: string): string {
  const result = readTextFile(file, limits);
  return result.kind === 'ok' ? firstChars(result.text.trim(), humanTextMax).trim() : '';
}

/** The same for the agent, which learns where the rest of a longer file is. */
function humanFileForPrompt(file: string): string {
  const result = readTextFile(file, limits);
  const rest = (left: number) =>
    `${left} more characters: files.read ${JSON.stringify({ path: file })} shows all of it`;
  return result.kind === 'ok' ? textPortion(result.text.trim(), humanTextMax, rest) : '';
}

/** Whoever saves has seen only what `readHumanFile` gives, so a file that holds more is kept beside the new one. */
function writeHumanFile(file: string, text: string, writes: OwnWrites): void {
  const current = readTextFile(file, limits);
  const holdsMore = current.kind === 'ok' ? current.text.trim().length > humanTextMax : current.kind === 'problem';
  if (holdsMore) moveAside(file);
  const next = normalizeText(text).trim();
  writeFileAtomic(file, next && `${next}\n`, writes);
}

/** Everything is read afresh, so the answer holds even while the watcher is down. */
function agentFolderInfo(services: Services, agentId: string, full: boolean): AgentFolderInfo {
  const { agents, agentCore, paths, skills } = services;
  const agent = agents.require(agentId);
  agentCore.texts(agentId);
  const notice = agentCore.notice(agentId);
  if (!isAgentFolderName(agentId)) return { agentId, inUse: false, notice, mainSkills: [] };

  skills.invalidate();
  const problems = mainSkillProblems(agentSkillsDir(paths.data, agentId), agentId, skills);
  const home = agentCore.homes.state(agentId);
  const shown = <Placed extends { path: string }>(placed: Placed) => (full ? placed : { ...placed, path: '' });
  return dropUndefined({
    agentId,
    folder: full ? agentCore.folder(agentId) : undefined,
    home: home && shown(home),
    inUse: agentCore.inUse(agentId),
    notice,
    human: agentCore.human(agentId),
    mainSkills: agentCore.mainSkills(agent).map(shown),
    skillProblems: problems.length > 0 ? problems : undefined,
  });
}

/** What a changed path below an agent's folder is about. Pictures, prompt copies and the last turn's files: nothing. */
function editedPart([name, ...below]: readonly string[]): EditedPart | undefined {
  if (name === undefined) return 'all';
  if (name === agentFiles.system) return 'system';
  if (name === agentFiles.skills) return 'skills';
  if (below.length > 0) return undefined;
  if (name === agentFiles.human) return 'human';
  return name === agentFiles.manifest ? 'manifest' : undefined;
}
