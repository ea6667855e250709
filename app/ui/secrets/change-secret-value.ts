import { rpc } from '../foundation/link/rpc.ts';
import { failedWith } from '../foundation/link/rpc-error.ts';

/** A new value for a stored secret, which keeps its name and all else. Whether it is still there. */
export async function changeSecretValue(id: string | undefined, value: string, hint?: string): Promise<boolean> {
  if (!id) return false;
  try {
    await rpc.call('secrets.save', { id, value, hint });
    return true;
  } catch (error) {
    if (failedWith(error, 'not_found')) return false;
    throw error;
  }
}
