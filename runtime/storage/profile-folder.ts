import { mkdirSync, mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isExternalAgentId } from '../../common/chats/external-ids.ts';
import { throwBadRequest } from '../../common/errors.ts';
import { isStamp } from '../../common/stamps.ts';

export const profilesFolder = 'browser-profiles';

/** What an agent's browser keeps: its sign-ins above all. */
export function profileFolder(data: string, agentId: string): string {
  // A guest's id has signs in it that no folder's name may have everywhere.
  const name = isExternalAgentId(agentId) ? `guest-${agentId.split(':')[2]}` : agentId;
  if (!/^[\w-]{1,64}$/.test(name) && !isStamp(name)) throwBadRequest('Invalid agent id for a browser profile.');
  return join(data, profilesFolder, name);
}

/** The profiles of browsers apart, each gone with its browser. */
export class PassingProfiles {
  readonly #folder: string;

  constructor(data: string) {
    this.#folder = join(data, profilesFolder, 'passing');
  }

  make(): string {
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    return mkdtempSync(join(this.#folder, 'p-'));
  }

  /** Without a profile, all that a killed runtime left. */
  async remove(profile = this.#folder): Promise<void> {
    // A browser that ends by itself may write its last files meanwhile.
    await rm(profile, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
