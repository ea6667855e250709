import { existsSync, lstatSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isImageAvatar } from '../../../common/org/avatars.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeBytesAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { agentFolderPath, isAgentFolderName } from '../../storage/agent-folder.ts';

const nameByType = new Map([
  ['image/png', 'avatar.png'],
  ['image/jpeg', 'avatar.jpg'],
]);

/** Keeps a copy of each agent's picture in its folder, for people and agents to use. The app never reads it. */
export class AvatarMirror {
  /** The stored file that was copied last, by agent; empty for none. */
  readonly #mirrored = new Map<string, string>();
  #unsubscribe?: () => void;

  constructor(private readonly services: Services) {}

  start(): void {
    const { bus, agents } = this.services;
    this.#unsubscribe = bus.on('agent.upserted', (agent) => this.sync(agent));
    for (const agent of agents.list({ includeArchived: true, untouched: true })) this.sync(agent);
  }

  stop(): void {
    this.#unsubscribe?.();
  }

  sync(agent: Agent): void {
    if (!isAgentFolderName(agent.id)) return;
    const fields = { agentId: agent.id };
    guarded(this.services.log, 'avatar copy in the agent folder not written', () => this.#copy(agent), fields);
  }

  #copy({ id, avatar }: Agent): void {
    const { files, paths } = this.services;
    const folder = agentFolderPath(paths.data, id);
    const picture = isImageAvatar(avatar) ? avatar.value : '';
    const name = picture && nameByType.get(files.get(picture)?.mime ?? '');
    const target = name && join(folder, name);
    if (this.#mirrored.get(id) === picture && (!target || existsSync(target))) return;
    for (const other of nameByType.values()) {
      if (other !== name && !isLink(join(folder, other))) rmSync(join(folder, other), { force: true });
    }
    if (target) {
      // A picture that was given on another PC may not be here yet. Its copy comes with the agent's folder.
      if (!existsSync(folder) || isLink(target) || !existsSync(files.path(picture))) return;
      const bytes = readFileSync(files.path(picture));
      // Every start comes here, and each write waits for the disk.
      if (!existsSync(target) || !bytes.equals(readFileSync(target))) writeBytesAtomic(target, bytes);
    }
    this.#mirrored.set(id, picture);
  }
}

function isLink(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;
}
