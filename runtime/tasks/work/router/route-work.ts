import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { humanId, isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import { routerFallbackAgent } from '../../../../common/org/top-manager.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { assignerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Decision } from '../../../models/decisions/decision.ts';
import { boundAsWork, boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import { homeWork, type WorkTest } from '../../../models/home/home-chats.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import { taskSpaceOf } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName, memberDisplayName } from '../../../visibility/member-names.ts';
import { type OpenWork, similarOpenWork } from '../../similar/similar-open-work.ts';
import { readCompanyPicture } from '../../watch/company-picture-file.ts';
import { mayGive } from '../giving/give-rights.ts';
import { giveTask } from '../giving/give-task.ts';
import { parseWorkTarget, type WorkTarget } from '../giving/work-target.ts';
import type { RouterReasons } from './routed-why.ts';
import { nameWithRole, type RouterTarget, routerTargets, targetDescriber } from './router-targets.ts';

const decisionTimeoutMs = 30 * secondMs;
const silenceCauses: Record<string, string> = { timeout: 'timeout', none: 'no model answered' };
const maxContextChars = 32_000;

const maxPictureChars = 4000;
const minPictureChars = 200;
const pictureHeadingChars = 40;
const pictureFreshMs = 48 * hourMs;

/** Gives an ownerless task an owner. Whoever places or closes it while the router thinks wins. */
export async function placeTeamTask(services: Services, taskId: string): Promise<TaskView | undefined> {
  const task = ownerless(services, taskId);
  if (!task) return undefined;
  const giverId = assignerOf(task);
  const pick = await routeWork(services, task, giverId, task.ledger.team);
  if (!ownerless(services, taskId)) return undefined;
  try {
    return giveTask(services, taskId, pick, giverId);
  } catch (error) {
    services.log.warn('placing a task failed – its giver keeps it', { taskId, error: errorText(error) });
    const keeper = isHumanId(giverId) || isLiveAgentId(services, giverId) ? giverId : humanId;
    return giveTask(services, taskId, parseWorkTarget(keeper, giverId), giverId);
  }
}

/** Who gets work that nobody has. Without a model that can say, a fixed rule does: there is always an answer. */
async function routeWork(services: Services, task: Task, giverId: string, team?: string): Promise<WorkTarget> {
  const agents = ownAgents(services);
  const spaceId = taskSpaceOf(services, task);
  const [lead, personal] = [routerFallbackAgent(agents, spaceId), routerFallbackAgent(agents)].map((agent) =>
    agent && mayGive(services, giverId, { kind: 'agent', id: agent.id }) ? agent : undefined,
  );
  const targets = routerTargets(services, giverId, team);
  const [first] = targets;
  if (team && first && targets.length === 1) return { kind: first.kind, id: first.id };

  const fallback = fallbackTarget(services, giverId, lead, targets);
  if (targets.length < 2 || !services.decisions.available()) return fallback;

  // Work that nobody has any more still has the words of whoever made it.
  const teller = [giverId, task.createdBy].find((id) => services.agents.get(id));
  const bound = teller ? boundWords(services, teller) : boundAsWork(services);
  const isChosen = pinnedRouting(services.settings.get().routing, 'decision') !== undefined;
  const isLeftOut = bound.nearby || isChosen ? () => false : homeWork(services);
  const { picked, routed } = await pick(services, task, bound, targets, () =>
    routerContext(services, task, giverId, targets, personal?.id, isLeftOut),
  );
  if (picked) return { kind: picked.kind, id: picked.id, routed };
  if (!lead || fallback.id !== lead.id) return { ...fallback, routed };
  const leadsSpace = spaceId !== undefined && lead.spaceId === spaceId && lead.id !== personal?.id;
  return { ...fallback, routed: { ...routed, rule: leadsSpace ? 'space' : 'personal' } };
}

function fallbackTarget(
  services: Services,
  giverId: string,
  lead: Agent | undefined,
  targets: RouterTarget[],
): WorkTarget {
  if (lead) return { kind: 'agent', id: lead.id };
  if (isPersonId(giverId)) {
    const agent = targets.find(({ kind }) => kind === 'agent');
    return agent ? { kind: 'agent', id: agent.id } : { kind: 'human', id: giverId };
  }
  return services.agents.get(giverId) ? { kind: 'agent', id: giverId } : { kind: 'human' };
}

async function pick(
  services: Services,
  task: Task,
  bound: WordsBound,
  targets: RouterTarget[],
  context: () => string,
): Promise<{ picked?: RouterTarget; routed: RouterReasons }> {
  const startedAt = services.clock.now();
  const noAnswer = (cause: string, error?: string) => {
    services.log.warn(
      'router pick got no answer',
      dropUndefined({ taskId: task.id, cause, ms: services.clock.now() - startedAt, error }),
    );
    return { routed: { why: cause, by: 'none', failed: true } } as const;
  };
  let decision: Decision;
  try {
    decision = await ask(services, task, bound, targets, context());
  } catch (error) {
    return noAnswer('error', errorText(error));
  }

  const { by } = decision;
  const why = decision.reason?.trim() ?? '';
  const labelled = (choice: string | undefined) => targets.find(({ label }) => label === choice?.trim());
  const picked = labelled(decision.choice);
  if (picked)
    return { picked, routed: { why: why || `${memberDisplayName(services, picked.id)} – the router's pick.`, by } };
  if (!decision.none) return noAnswer(silenceCauses[by] ?? 'unreadable answer');
  const second = labelled(decision.second?.choice);
  return { routed: { why, by, unsure: true, second: second && { id: second.id, why: decision.second?.reason } } };
}

function ask(
  services: Services,
  task: Task,
  bound: WordsBound,
  targets: RouterTarget[],
  context: string,
): Promise<Decision> {
  return services.decisions.decide({
    purpose: 'route',
    bound,
    type: 'choice',
    question: 'Who gets this work? I pick the target that gets it done best and fastest.',
    instructions: services.promptTexts.text('router'),
    options: targets.map(({ label }) => label),
    context,
    contextChars: maxContextChars,
    files: task.files?.map(({ fileId }) => fileId),
    timeoutMs: decisionTimeoutMs,
    explain: true,
  });
}

/** What the model reads before it picks: the work, similar work, the targets and the company picture. */
function routerContext(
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

function ownerless({ tasks }: Services, taskId: string): Task | undefined {
  const task = tasks.repo.get(taskId);
  return task?.assigneeKind === 'team' && !isClosedStatus(task.status) ? task : undefined;
}
