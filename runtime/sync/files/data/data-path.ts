import { parseSecurityTextPath } from '../../../../common/security/security-topics.ts';
import { isStamp } from '../../../../common/stamps.ts';
import { fitName } from '../../../../machine/files/numbered-paths.ts';
import { agentFiles } from '../../../storage/agent-folder.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { isRejectedFile } from '../../../storage/text-files/rejected-file.ts';

const { theme, prompts, modes, agents, connectors, security, pages } = dataEntries;

/** Under this name travels the folder of the workspace in which agents have their own: the skills there, and nothing else. */
const agentSkills = 'agent-skills';
/** Of the shared paths, those that lie in the workspace. */
export const skillTops = ['skills', agentSkills] as const;

/** What the person's PCs share of the data folder, and the skills in the workspace. */
export const sharedTops = [
  theme,
  prompts,
  modes,
  agents,
  'memory',
  `${connectors}/mcp.json`,
  `${connectors}/mail.json`,
  security,
  ...skillTops,
  pages,
] as const;

export function isSharedPath(path: string): boolean {
  const parts = path.split('/');
  const isPlain = parts.every((part) => /^[^.\\:\0][^\\:\0]*$/.test(part));
  if (!isPlain || path === `${agents}/README.md` || /\.(tmp|part)$/i.test(path)) return false;
  if (parts[0] === agentSkills && !isOfAgentSkills(parts)) return false;
  if (parts[0] === security && parts.length > 2 && !parseSecurityTextPath(path)) return false;
  return sharedTops.some((top) => path === top || path.startsWith(`${top}/`));
}

function isOfAgentSkills([, agentId, folder]: string[]): boolean {
  return agentId === undefined || (isStamp(agentId) && (folder === undefined || folder === agentFiles.skills));
}

export function isSkillPath(path: string): boolean {
  return skillTops.some((top) => path === top || path.startsWith(`${top}/`));
}

/** Where a shared path lies, from the folder that holds it. */
export function placeOfShared(path: string): string {
  const [top, ...rest] = path.split('/');
  return top === agentSkills ? [agents, ...rest].join('/') : path;
}

/** What makes agents or the app here do something else than before, beyond what is said to them. */
export function isObeyed(path: string): boolean {
  return [connectors, security, 'skills'].includes(path.split('/', 1)[0] ?? '');
}

const writtenByApp: readonly string[] = [agentFiles.lastPrompt, agentFiles.lastRun, 'avatar.png', 'avatar.jpg'];

/** Under such a name nothing but a person or an agent takes the copy up. */
export function copyBesideData(path: string, label: string, nth: number): string | undefined {
  const parts = path.split('/');
  const name = parts.pop() ?? '';
  if (parts[0] === agents && parts.length === 2 && writtenByApp.includes(name)) return undefined;
  // A copy of a copy would get longer each time.
  const [, stem = name, ending = ''] = /^(.+?)(\.[^.]*)?$/.exec(name.replace(/\.rejected(?=\.[^.]*$|$)/, '')) ?? [];
  const mark = ` (${label}${nth > 1 ? ` ${nth}` : ''}).rejected`;
  const copy = fitName(`${stem}${ending}`, { mark });
  return isRejectedFile(copy) ? [...parts, copy].join('/') : undefined;
}
