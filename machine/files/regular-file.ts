import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';

export async function regularFile(path: string): Promise<Stats | undefined> {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() ? stats : undefined;
}
