import { isStamp } from '../../../../common/stamps.ts';

/** The record of a file in an agent's home project, or of what a PC says about not mirroring it. */
export type HomeKey = { agentId: string } & ({ path: string } | { pc: number });

export function parseHomeKey(key: string): HomeKey | undefined {
  const [, agentId = '', path, pc] = /^([A-Za-z0-9_.-]{1,64})(?::(.+)|@(\d{1,9}))$/s.exec(key) ?? [];
  if (!/^[A-Za-z0-9_-]+$/.test(agentId) && !isStamp(agentId)) return undefined;
  return path === undefined ? { agentId, pc: Number(pc) } : { agentId, path };
}
