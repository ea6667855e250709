import { freemem } from 'node:os';
import { type EachField, eachField } from '../../../common/columns.ts';
import { isPlainObject } from '../../../common/json.ts';
import { otherPcsPermission } from '../../../common/security/effective-security.ts';
import { type SecurityMode, securityModes } from '../../../common/security/security-settings.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Services } from '../../services.ts';

const permissions = ['yes', 'ask', 'no'] as const;

/**
 * What a PC of the same leadership learns of how busy this one is, whenever it asks (`ping`). Agents there read all of it in
 * `devices.list`, whose description says what it is; no page does.
 */
export interface PeerLoad {
  freeMemoryMb: number;
  runs: number;
  security?: SecurityMode;
  /** Whether it runs tools for agents on other PCs. */
  otherPcs?: (typeof permissions)[number];
}

export function ownLoad({ turns, security }: Pick<Services, 'turns' | 'security'>): PeerLoad {
  const current = security.current();
  return {
    freeMemoryMb: Math.round(freemem() / mebibyte),
    runs: turns.runner.live.size,
    security: current.mode,
    otherPcs: otherPcsPermission(current),
  } satisfies EachField<PeerLoad>;
}

export function readPeerLoad(answer: unknown): PeerLoad | undefined {
  const load = isPlainObject(answer) && isPlainObject(answer.load) ? answer.load : {};
  const count = (value: unknown) =>
    typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.round(value) : undefined;
  const [freeMemoryMb, runs] = [count(load.freeMemoryMb), count(load.runs)];
  if (freeMemoryMb === undefined || runs === undefined) return undefined;
  const security = securityModes.find((mode) => mode === load.security);
  const otherPcs = security && permissions.find((permission) => permission === load.otherPcs);
  return eachField<PeerLoad>({ freeMemoryMb, runs, security, otherPcs });
}
