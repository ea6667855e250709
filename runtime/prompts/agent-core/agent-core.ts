import { mkdirSync } from 'node:fs';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { Services } from '../../services.ts';
import { agentFiles, agentsDir, isAgentFolderName } from '../../storage/agent-folder.ts';
import { dataEntries } from '../../storage/data-entries.ts';
import { readManifest, writeManifest } from './agent-manifest.ts';
import { resolveHomeFolder } from './home-folder.ts';
import { SystemFile } from './system-file.ts';

/** The agents' folders in the data folder: SYSTEM.md holds an agent's instructions, `agent.json` says whose it is. */
export class AgentCore {
  readonly #files = new Map<string, SystemFile>();
  #subscriptions: (() => void)[] = [];

  constructor(private readonly services: Services) {}

  start(): void {
    const { paths, rootWatcher, bus, log } = this.services;
    mkdirSync(agentsDir(paths.data), { recursive: true, mode: 0o700 });
    this.#subscriptions = [
      rootWatcher.register(dataEntries.agents, ({ parts }) => this.#takeOutsideEdit(parts ?? [])),
      bus.on('agent.upserted', (agent) => this.#refreshManifest(agent)),
    ];
    const agents = this.#everyAgent();
    for (const { id } of agents) this.read(id);
    const notices = [...this.#files.values()].filter((file) => file.problem).length;
    log.info('agent folders ready', { agents: agents.length, notices });
  }

  stop(): void {
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
  }

  /** Never throws: an agent without a usable file has the text read last, or none. */
  read(agentId: string): string {
    this.services.rootWatcher.ensure();
    return this.#fileOf(agentId)?.read() ?? '';
  }

  write(agentId: string, text: string): void {
    const file = this.#fileOf(agentId);
    if (!file) throw new OstrelError('conflict', 'This agent has no agent folder, so it cannot have instructions.');
    if (file.write(text)) this.#announce(agentId);
  }

  /** Writes a new agent's folder. The hire stands even when that fails. */
  created(agent: Agent, instructions: string, home?: string): void {
    const { paths, rootWatcher } = this.services;
    this.#fileOf(agent.id)?.writeFolder(instructions, () => writeManifest(paths.data, rootWatcher, agent, home));
  }

  resolveHome(text: string): string | undefined {
    return resolveHomeFolder(text, this.services.paths.workspace);
  }

  #fileOf(agentId: string): SystemFile | undefined {
    if (!isAgentFolderName(agentId)) return undefined;
    const file = this.#files.get(agentId) ?? new SystemFile(this.services, agentId);
    this.#files.set(agentId, file);
    return file;
  }

  #everyAgent(): Agent[] {
    return this.services.org.list({ includeArchived: true, untouched: true });
  }

  #takeOutsideEdit([agentId, name]: readonly string[]): void {
    if (name !== undefined && name !== agentFiles.system) return;
    for (const agent of agentId === undefined ? this.#everyAgent() : [this.services.org.get(agentId)]) {
      if (agent) this.#reread(agent);
    }
  }

  #reread(agent: Agent): void {
    const lostText = this.#fileOf(agent.id)?.lostText();
    if (lostText !== undefined) {
      this.created(agent, lostText);
      this.services.log.info('SYSTEM.md was removed and is written again', { agentId: agent.id });
    }
    this.read(agent.id);
    this.#announce(agent.id);
  }

  #refreshManifest(agent: Agent): void {
    const { paths, rootWatcher, log } = this.services;
    if (!isAgentFolderName(agent.id) || readManifest(paths.data, agent.id) === undefined) return;
    try {
      writeManifest(paths.data, rootWatcher, agent);
    } catch (error) {
      log.debug('agent.json not updated', { agentId: agent.id, error: errorText(error) });
    }
  }

  #announce(agentId: string): void {
    this.services.db.afterCommit(() => this.services.bus.emit('agentCore.changed', { agentId }));
  }
}
