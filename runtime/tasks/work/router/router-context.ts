import { humanId, isPersonId, systemId } from '../../../../common/ids.ts';
import type { Task } from '../../../../common/records/task.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hourMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { WorkTest } from '../../../models/home/home-chats.ts';
import type { Services } from '../../../services.ts';
import { knownMemberName, memberDisplayName } from '../../../visibility/member-names.ts';
import { type OpenWork, similarOpenWork } from '../../similar/similar-open-work.ts';
import { readCompanyPicture } from '../../watch/company-picture-file.ts';
import { nameWithRole, type RouterTarget, targetDescriber } from './router-targets.ts';

export const maxContextChars = 32_000;

const maxPictureChars = 4000;
const minPictureChars = 200;
const pictureHeadingChars = 40;
const pictureFreshMs = 48 * hourMs;

/** What the model reads before it picks: the work, similar work, the targets and the company picture. */
export function routerContext(
  services: Services,
  task: Task,
  giverId: string,
  targets: RouterTarget[],
  personalManagerId: string | undefined,
  isLeftOut: WorkTest,
): string {
  const describe = targetDescriber(services, personalManagerId, isLeftOut);
  const lines = [
    ...workLines(services, task, giverId),
    ...(guarded(services.log, 'router: similar work unreadable', () =>
      similarLines(services, task, targets, isLeftOut),
    ) ?? []),
    '',
    '## Targets',
    ...targets.flatMap((target) => [`### ${target.label}`, ...describe(target), '']),
  ];
  const text = lines.join('\n').trimEnd();
  return cutText(text + pictureSection(services, maxContextChars - text.length - pictureHeadingChars), maxContextChars);
}

function workLines(services: Services, { title, notes, files }: Task, giverId: string): string[] {
  const lines = ['## The work', `From: ${fromLine(services, giverId)}`, `Title: ${title.trim()}`];
  if (notes.trim()) lines.push(`Notes: ${cutText(notes.trim(), 1500)}`);
  if (files) lines.push(`Files: ${files.map(({ name }) => name).join(', ')}`);
  return lines;
}

function fromLine(services: Services, giverId: string): string {
  if (giverId === systemId) return 'Tamsel (work that had no owner)';
  if (giverId === humanId) {
    return [knownMemberName(services, humanId), 'the person – the owner of this company'].filter(Boolean).join(', ');
  }
  if (isPersonId(giverId)) return `${memberDisplayName(services, giverId)} (a colleague)`;
  const agent = services.agents.get(giverId);
  return agent ? `${nameWithRole(agent)} (an agent)` : memberDisplayName(services, giverId);
}

function similarLines(services: Services, task: Task, targets: RouterTarget[], isLeftOut: WorkTest): string[] {
  const holder = ({ assigneeKind, assigneeId = '' }: OpenWork) => {
    const label = targets.find(({ id }) => id === assigneeId)?.label;
    if (assigneeKind === 'agent') return label ?? services.agents.get(assigneeId)?.name ?? 'an agent';
    return isPersonId(assigneeId) ? (label ?? 'a colleague') : 'the person';
  };
  const similar = similarOpenWork(services, `${task.title}\n${task.notes}`, 5, ({ id }) => id === task.id);
  const lines = similar
    .filter((work) => !isLeftOut(work))
    .map((work) => `- "${cutText(work.title, 100)}" – ${holder(work)}`);
  return lines.length > 0 ? ['', '## Similar open work (who holds it)', ...lines] : [];
}

function pictureSection({ paths, clock }: Services, room: number): string {
  const picture = readCompanyPicture(paths.data);
  if (!picture || clock.now() - picture.at > pictureFreshMs || room <= minPictureChars) return '';
  return `\n\n## The company now\n${cutText(picture.text, Math.min(maxPictureChars, room))}`;
}
