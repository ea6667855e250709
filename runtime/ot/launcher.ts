import { chmodSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '../../common/attempt.ts';
import { readFileSync } from '../../machine/files/open-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import type { Services } from '../services.ts';
import { cliLauncherTexts } from './launcher-texts.ts';

/** The build puts the client beside the runtime's own script. */
const launcherEntry = fileURLToPath(new URL('ot.mjs', import.meta.url));

export function launcherDir(dataDir: string): string {
  return join(dataDir, 'bin');
}

/** Keeps `ot` in the data folder up to date, and says whether it is there. */
export function installLauncher(
  { paths, host }: Pick<Services, 'paths' | 'host'>,
  platform = process.platform,
): boolean {
  if (!existsSync(launcherEntry)) return false;
  const folder = launcherDir(paths.data);
  const texts = cliLauncherTexts({ executable: host.app.executable, entry: launcherEntry, folder }, platform);
  try {
    for (const [name, text] of Object.entries(texts)) {
      const file = join(folder, name);
      if (attempt(() => readFileSync(file, 'utf8')) !== text) writeFileAtomic(file, text);
      chmodSync(file, 0o755);
    }
    return true;
  } catch {
    return false;
  }
}
