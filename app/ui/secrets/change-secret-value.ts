import { rpc } from '../foundation/link/rpc.ts';

/** A new value for a stored secret, which keeps its name and all else. Whether it is still there. */
export async function changeSecretValue(id: string | undefined, value: string, hint?: string): Promise<boolean> {
  const stored = id && (await rpc.call('secrets.list')).find((secret) => secret.id === id);
  if (!stored) return false;
  await rpc.call('secrets.save', { id, label: stored.label, kind: stored.kind, value, hint });
  return true;
}
