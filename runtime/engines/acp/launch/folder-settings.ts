import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { CliProvider } from '../../../../common/models/coding-agents.ts';
import { codingAgentFiles } from '../../cli/coding-agent-files.ts';

/** Whether the agent would obey files in or above `folder`. What also stands above `safeFolder` is the person's own. */
export function holdsAgentSettings(agent: CliProvider, folder: string, safeFolder: string): boolean {
  const { settings, settingsAbove } = codingAgentFiles[agent];
  const holds = (place: string, names: string[]) => names.some((name) => existsSync(join(place, name)));
  const persons = upwards(safeFolder);
  const [own, ...above] = upwards(folder).filter((place) => !persons.includes(place));
  if (own === undefined) return false;
  return holds(own, settings) || [own, ...above].some((place) => holds(place, settingsAbove));
}

function upwards(folder: string): string[] {
  return dirname(folder) === folder ? [folder] : [folder, ...upwards(dirname(folder))];
}
