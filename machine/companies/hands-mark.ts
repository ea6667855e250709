import { statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { readFileSync, writeFileSync } from '../files/open-file.ts';
import { listCompanies } from './companies.ts';

const file = (dataDir: string) => join(dataDir, 'hands-used');

const busy = 'busy';

/** This company's agents use the mouse, the keyboard or a window of this PC now, or have just ended it. */
export function markHands(dataDir: string, isBusy: boolean): void {
  attempt(() => writeFileSync(file(dataDir), isBusy ? busy : ''));
}

/** The last runtime ended in the midst of an input: a key or a button may be down still. */
export function wereHandsBusy(dataDir: string): boolean {
  return attempt(() => readFileSync(file(dataDir), 'utf8')) === busy;
}

/** Since the agents of the other companies did. Their press may land in this one's page, in the person's browser. */
export function msSinceOthersHands(app: AppFacts): number {
  const others = listCompanies(app).filter(({ current }) => !current);
  const times = others.map(({ folder }) => attempt(() => statSync(file(folder)).mtimeMs) ?? -Infinity);
  return Math.max(0, Date.now() - Math.max(-Infinity, ...times));
}
