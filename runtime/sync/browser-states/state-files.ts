import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { asNumber, asObject, asText, isPlainObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { writeBytesAtomic, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { Services } from '../../services.ts';
import { profileFolder } from '../../storage/profile-folder.ts';
import { browserStateFacts, type KeptBrowserState, readKeptBrowserState, type StateFacts } from './browser-state.ts';

export const maxStateSize = 32 * mebibyte;

/** `base`: as the browser here last had it. `waiting`: of another PC, for when it opens next. */
export type Place = 'base' | 'waiting';

export interface StateRecord extends Partial<Record<Place, StateFacts>> {
  /** How often the waiting one could not be put into the browser. */
  tries?: number;
}

const files = { record: 'shared-state.json', base: 'shared-state.bin', waiting: 'waiting-state.bin' };

/** An agent's kept states. They lie in its browser profile, sealed, and go where that goes. */
export class StateFiles {
  constructor(private readonly services: Pick<Services, 'paths' | 'host'>) {}

  record(agentId: string): StateRecord {
    const { base, waiting, tries } = asObject(readJsonFile(this.#path(agentId, 'record')));
    return { base: readFacts(base), waiting: readFacts(waiting), tries: asNumber(tries) };
  }

  has(agentId: string): boolean {
    return existsSync(this.#path(agentId, 'record'));
  }

  /** Nothing for a state that is not there, or cannot be opened. */
  async text(agentId: string, place: Place): Promise<string | undefined> {
    try {
      return await this.services.host.decrypt(await readFile(this.#path(agentId, place)));
    } catch {
      return undefined;
    }
  }

  async state(agentId: string, place: Place): Promise<KeptBrowserState | undefined> {
    const text = this.record(agentId)[place] && (await this.text(agentId, place));
    return text === undefined ? undefined : readKeptBrowserState(text);
  }

  /** Gives what is to be noted of it once all is written. */
  async write(agentId: string, place: Place, state: KeptBrowserState): Promise<StateFacts> {
    const text = JSON.stringify(state);
    writeBytesAtomic(this.#path(agentId, place), await this.services.host.encrypt(text));
    return browserStateFacts(text, state);
  }

  note(agentId: string, record: StateRecord): void {
    writeFileAtomic(this.#path(agentId, 'record'), JSON.stringify(record));
    if (!record.waiting) rmSync(this.#path(agentId, 'waiting'), { force: true });
  }

  forget(agentId: string): void {
    for (const file of ['record', 'base', 'waiting'] as const) rmSync(this.#path(agentId, file), { force: true });
  }

  #path(agentId: string, file: keyof typeof files): string {
    return join(profileFolder(this.services.paths.data, agentId), files[file]);
  }
}

export function readFacts(value: unknown): StateFacts | undefined {
  if (!isPlainObject(value)) return undefined;
  const { sha, size, d } = value;
  const isWhole =
    /^[\da-f]{64}$/.test(asText(sha)) &&
    Number.isSafeInteger(size) &&
    Number(size) >= 0 &&
    Number(size) <= maxStateSize;
  return isWhole ? { sha: asText(sha), size: Number(size), d: asText(d) } : undefined;
}
