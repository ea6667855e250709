import { rmSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

const mostTries = 50;

/** A browser that has just ended writes for another moment, also into what was emptied already. */
export async function removeFolder(folder: string): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      if (tries === mostTries) throw error;
      await sleep(100);
    }
  }
}
