import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { listCompanies } from './companies.ts';

const file = (dataDir: string) => join(dataDir, 'hands-used');

/** This company's agents use the mouse, the keyboard or a window of this PC now. */
export function markHands(dataDir: string): void {
  attempt(() => writeFileSync(file(dataDir), ''));
}

/** Since the agents of the other companies did. Their press may land in this one's page, in the person's browser. */
export function msSinceOthersHands(app: AppFacts): number {
  const others = listCompanies(app).filter(({ current }) => !current);
  const times = others.map(({ folder }) => attempt(() => statSync(file(folder)).mtimeMs) ?? -Infinity);
  return Math.max(0, Date.now() - Math.max(-Infinity, ...times));
}
