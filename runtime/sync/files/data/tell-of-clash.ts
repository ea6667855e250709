import type { Clash } from '../../../../common/text/joined-texts.ts';
import { quoted } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { agentFiles } from '../../../storage/agent-folder.ts';
import { dataEntries } from '../../../storage/data-entries.ts';

const { agents, security, modes, prompts } = dataEntries;

type Needs = Pick<Services, 'agents' | 'notifications' | 'pcs'>;

/** Both stand in the text, and agents go by both, until somebody has decided. */
export function tellOfClash(
  { notifications }: Pick<Needs, 'notifications'>,
  people: readonly string[],
  [older, later]: Clash,
  { title, ...place }: { title: string; route: string; tag: string },
): void {
  const said = [older, later].flatMap((text) => (text.trim() ? quoted(text, 120) : []));
  if (said.length === 0) return;
  const body =
    said.length > 1
      ? `${said.join(' or ')}? Decide what should stand.`
      : `Only one of them says ${said[0]}. Decide whether it should stand.`;
  const notice = { kind: 'important', title: `Changed on two PCs: ${title}`, body, ...place } as const;
  for (const person of people) notifications.notify({ person }, notice);
}

export function tellOfClashInFile(services: Needs, path: string, clash: Clash): void {
  const place = { ...screenOfFile(services, path), tag: `clash:${path}` };
  tellOfClash(services, [services.pcs.person()], clash, place);
}

/** Where a person reads and changes the file. */
function screenOfFile({ agents: team }: Needs, path: string): { title: string; route: string } {
  const [top = '', id = '', file = ''] = path.split('/');
  const name = team.get(id)?.name ?? 'an agent';
  if (top === agents && file === agentFiles.system)
    return { title: `the instructions of ${name}`, route: `#/team/${id}/prompt` };
  if (top === agents && file === agentFiles.human) return { title: `what you tell ${name}`, route: `#/team/${id}` };
  if (top === modes) return { title: `the mode ${id.replace(/\.md$/, '')}`, route: '#/settings/skills' };
  if (top === security) return { title: 'what agents may do', route: '#/settings/security' };
  if (top === prompts) return { title: 'how your team works', route: '#/settings/ai' };
  return { title: `the skill ${path.split('/').at(-2)}`, route: '#/settings/skills' };
}
