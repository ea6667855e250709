import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { AcpLaunch } from './acp-launcher.ts';

/**
 * Whether the agent would obey files in or above `folder`. Any of the team may write there unasked, and such a file can
 * name commands to run or a server to send the login to. What also stands above `safeFolder` is the person's own.
 */
export function holdsAgentSettings({ folderSettings }: AcpLaunch, folder: string, safeFolder: string): boolean {
  if (!folderSettings) return false;
  const holds = (place: string, names: string[]) => names.some((name) => existsSync(join(place, name)));
  const persons = upwards(safeFolder);
  const [own, ...above] = upwards(folder).filter((place) => !persons.includes(place));
  if (own === undefined) return false;
  return holds(own, folderSettings.here) || [own, ...above].some((place) => holds(place, folderSettings.above));
}

function upwards(folder: string): string[] {
  return dirname(folder) === folder ? [folder] : [folder, ...upwards(dirname(folder))];
}
