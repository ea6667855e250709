import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { sigOf } from '../../../machine/files/read-text-file.ts';
import type { Services } from '../../services.ts';
import { agentFiles, agentFolderPath } from '../../storage/agent-folder.ts';
import { readManifest, writeManifest } from './agent-manifest.ts';
import { SystemFile } from './system-file.ts';

/** One agent's folder: writes it, and remembers enough of it to tell what changed and to put it back. */
export class AgentFolderWriter {
  readonly system: SystemFile;
  readonly #path: string;
  #home?: string;
  #filesSig = '';
  #skillsSig = '';

  constructor(
    private readonly services: Services,
    private readonly agentId: string,
  ) {
    this.#path = agentFolderPath(services.paths.data, agentId);
    this.system = new SystemFile(services, agentId);
    this.filesChanged();
    this.skillsChanged();
  }

  /** Without a home, that of an `agent.json` which is there already stays. */
  writeFolder(agent: Agent, instructions: string, home?: string): void {
    this.system.writeFolder(instructions, () => this.writeManifest(agent, home ?? this.#manifest()?.home));
    this.filesChanged();
  }

  writeManifest(agent: Agent, home: string | undefined): void {
    writeManifest(this.services.paths.data, this.services.rootWatcher, agent, home);
    this.filesChanged();
  }

  /** Follows a new name or role. A file that is missing, or that somebody is still mending, is left as it is. */
  refreshManifest(agent: Agent): void {
    const manifest = this.#manifest();
    if (!manifest || manifest.unusable) return;
    try {
      this.writeManifest(agent, manifest.home);
    } catch (error) {
      this.services.log.debug('agent.json not updated', { agentId: agent.id, error: errorText(error) });
    }
  }

  /** Writes a removed SYSTEM.md again from the text read last; a removed folder gets its home back too. */
  restore(agent: Agent): void {
    const text = this.system.lostText();
    if (text === undefined) return;
    this.writeFolder(agent, text, existsSync(this.#path) ? undefined : this.#home);
    this.services.log.info('SYSTEM.md was removed and is written again', { agentId: agent.id });
  }

  /** Whether SYSTEM.md, HUMAN.md or `agent.json` changed since this was last asked. */
  filesChanged(): boolean {
    const before = this.#filesSig;
    const { system, human, manifest } = agentFiles;
    this.#filesSig = [system, human, manifest].map((name) => sigOf(join(this.#path, name))).join('|');
    if (this.#filesSig === before) return false;
    const current = this.#manifest();
    if (current) this.#home = current.home;
    return true;
  }

  /** Whether a main skill changed since this was last asked. */
  skillsChanged(): boolean {
    const before = this.#skillsSig;
    const folder = join(this.#path, agentFiles.skills);
    const names = attempt(() => readdirSync(folder).sort()) ?? [];
    this.#skillsSig = names.map((name) => `${name}@${sigOf(join(folder, name, 'SKILL.md')) ?? ''}`).join('|');
    return this.#skillsSig !== before;
  }

  #manifest() {
    return readManifest(this.services.paths.data, this.agentId);
  }
}
