import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { AppFacts } from '../../../common/desktop/host-adapter.ts';
import { asObject } from '../../../common/json.ts';
import { parseSettingsText } from '../../../common/settings/parse-settings-text.ts';
import { companyFolder, companyIds } from '../../../machine/companies/companies.ts';
import type { AppCommand } from '../app-command.ts';
import { words } from '../launch/launch-words.ts';
import { readRunState } from '../launch/run-state.ts';
import { isRemoved } from './removal-mark.ts';

interface Peers {
  companies: NonNullable<AppFacts['companies']>;
  company: string | null;
  command: Pick<AppCommand, 'start'>;
  bootAt: number;
}

/** One task of Windows starts one company, which then starts the others that open at sign-in. */
export async function startPeers({ companies, company, command, bootAt }: Peers): Promise<void> {
  for (const id of [null, ...companyIds(companies.dir)]) {
    const folder = companyFolder(companies, id);
    const hasStarted = (readRunState(folder)?.at ?? 0) >= bootAt;
    if (id === company || hasStarted || isRemoved(folder) || !opensAtLogin(folder)) continue;
    await command.start(id, words.background, words.launcher, words.launcherPeer).catch(() => {});
  }
}

/** An update ends all companies of this PC, and starts only one of them again. */
export async function startAfterUpdate({ companies, company, command }: Omit<Peers, 'bootAt'>): Promise<void> {
  for (const id of [null, ...companyIds(companies.dir)]) {
    const folder = companyFolder(companies, id);
    const waits = id !== company && readRunState(folder)?.by === 'update' && !isRemoved(folder);
    if (waits) await command.start(id, words.background).catch(() => {});
  }
}

export function opensAtLogin(folder: string): boolean {
  const text = attempt(() => readFileSync(join(folder, 'settings.json'), 'utf8')) ?? '';
  const parsed = parseSettingsText(text);
  return 'data' in parsed && asObject(parsed.data.preferences).openAtLogin === true;
}
