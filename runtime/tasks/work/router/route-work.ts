import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { humanId, isHumanId, isPersonId, systemId } from '../../../../common/ids.ts';
import { pinnedRouting } from '../../../../common/models/routing-choice.ts';
import { agentRole } from '../../../../common/org/agent-role.ts';
import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import { routerFallbackAgent } from '../../../../common/org/stand-ins.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Task, TaskView } from '../../../../common/records/task.ts';
import { assignerOf, isClosedStatus } from '../../../../common/tasks/task-state.ts';
import { brief, capitalized, cutText, firstChars } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';
import { hourMs, secondMs } from '../../../../common/time/durations.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { offlineHomePc } from '../../../devices/offline-home-pc.ts';
import type { Decision } from '../../../models/decisions/decision.ts';
import { boundAsWork, boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import { homeWork, type WorkTest } from '../../../models/home/home-chats.ts';
import { besideName } from '../../../org/agent-texts/told-of-agents.ts';
import { ownAgents } from '../../../org/agents/own-agents.ts';
import { taskSpaceOf } from '../../../org/task-rooms/task-room.ts';
import type { Services } from '../../../services.ts';
import { workingAgents } from '../../../turns/agent-activity.ts';
import { isLiveAgentId } from '../../../visibility/member-ids.ts';
import { knownMemberName, memberDisplayName } from '../../../visibility/member-names.ts';
import { type OpenWork, similarOpenWork } from '../../similar/similar-open-work.ts';
import { namedChatTitles, openWorkCounts, openWorkTitles } from '../../store/work-queries.ts';
import { readCompanyPicture } from '../../watch/company-picture-file.ts';
import { mayGive } from '../giving/give-rights.ts';
import { giveTask } from '../giving/give-task.ts';
import { parseWorkTarget, type WorkTarget } from '../giving/work-target.ts';
import type { RouterReasons } from './routed-why.ts';

const decisionTimeoutMs = 30 * secondMs;
const silenceCauses: Record<string, string> = { timeout: 'timeout', none: 'no model answered' };
const maxContextChars = 32_000;

const maxPictureChars = 4000;
const minPictureChars = 200;
const pictureHeadingChars = 40;
const pictureFreshMs = 48 * hourMs;
const maxLabel = 78;
const roleWords = { manager: 'lead of an area', assistant: 'assistant', worker: 'specialist' };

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
    return {
      picked,
      routed: { why: why || `${capitalized(memberDisplayName(services, picked.id))} – the router's pick.`, by },
    };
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
  const describe = targetDescriber(services, giverId, personalManagerId, isLeftOut);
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
  if (isPersonId(giverId)) return `${capitalized(memberDisplayName(services, giverId))} (a colleague)`;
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
  if (!picture || Math.abs(clock.now() - picture.at) > pictureFreshMs || room <= minPictureChars) return '';
  return `\n\n## The company now\n${cutText(picture.text, Math.min(maxPictureChars, room))}`;
}

function ownerless({ tasks }: Services, taskId: string): Task | undefined {
  const task = tasks.repo.get(taskId);
  return task?.assigneeKind === 'team' && !isClosedStatus(task.status) ? task : undefined;
}

// Whom the work router may choose, and how each is described to the model.

interface RouterTarget {
  id: string;
  kind: 'agent' | 'human';
  /** What the model picks; no two are alike. */
  label: string;
}

/** The agents, then the colleagues, that the giver may give to. A team name leaves only that team's agents. */
function routerTargets(services: Services, giverId: string, team?: string): RouterTarget[] {
  const plain = (name = '') => name.trim().toLowerCase();
  const agents = services.agents
    .list()
    .filter((agent) => !isAgentPaused(agent) && (!team || plain(agent.team) === plain(team)));
  const people = team ? [] : services.people.list().filter(({ owner }) => !owner);
  const targets = [...agents.map(agentTarget), ...people.map(personTarget)];
  return withDistinctLabels(targets.filter((target) => target.id !== giverId && mayGive(services, giverId, target)));
}

/** Gives the function that describes a target in a few lines. What cannot be read is left out. */
function targetDescriber(
  services: Services,
  giverId: string,
  personalManagerId: string | undefined,
  isLeftOut: WorkTest,
): (target: RouterTarget) => string[] {
  const counts = openWorkCounts(services.db);
  const agents = services.agents.list();
  const optional = (label: string, read: () => string) => {
    const text = guarded(services.log, 'router: part of a description unreadable', read);
    return text ? [`${label}: ${text}`] : [];
  };
  const listed = (titles: string[]) => titles.map((title) => cutText(title, 70)).join('; ');

  return ({ id }) => {
    const open = `${counts.get(id) ?? 0} open`;
    // The titles of what agents at home work on, and talk about, are for no model elsewhere.
    const isClosed = isLeftOut({ assigneeKind: 'agent', assigneeId: id });
    const work = isClosed ? [] : optional('Open work', () => listed(openWorkTitles(services.db, id)));
    const agent = agents.find((candidate) => candidate.id === id);
    if (!agent) return [`person · ${services.people.repo.get(id)?.title || 'colleague'} · ${open}`, ...work];
    const kind =
      id === personalManagerId
        ? 'personal manager – gets what spans areas or is unclear'
        : roleWords[agentRole(agent, agents)];
    return [
      agentHeadline(services, agent, kind, open),
      ...optional('Role', () =>
        roleSection(services.agents.instructions(id).readBy({ isOwner: !isPersonId(giverId) })),
      ),
      ...work,
      ...(isClosed ? [] : optional('Chats', () => listed(namedChatTitles(services.db, id)))),
    ];
  };
}

function nameWithRole(agent: Agent): string {
  return joined(' – ', [agent.name, besideName(agent)]);
}

function agentTarget(agent: Agent): RouterTarget {
  return { id: agent.id, kind: 'agent', label: cutText(nameWithRole(agent), maxLabel) };
}

function personTarget({ id, name, title }: Person): RouterTarget {
  return { id, kind: 'human', label: cutText(title ? `${name} – ${title} (person)` : `${name} – person`, maxLabel) };
}

function withDistinctLabels(targets: RouterTarget[]): RouterTarget[] {
  const labels = targets.map(({ label }) => label.toLowerCase());
  return targets.map((target) => {
    const label = target.label.toLowerCase();
    const shared = labels.indexOf(label) !== labels.lastIndexOf(label);
    return shared ? { ...target, label: `${firstChars(target.label, 70)} [${target.id.slice(-5)}]` } : target;
  });
}

function agentHeadline(services: Services, { id, managerId, team }: Agent, kind: string, open: string): string {
  const manager = (managerId && services.agents.get(managerId)?.name) || 'the person';
  const busy = workingAgents(services).has(id);
  const offline = offlineHomePc(services, id);
  const parts = [
    `agent · ${kind} · reports to ${manager}`,
    team && `team ${team}`,
    open,
    busy ? 'busy right now' : 'free',
    offline && `on ${cutText(offline.name, 60)} (offline – its work waits)`,
  ];
  return parts.filter(Boolean).join(' · ');
}

function roleSection(instructions: string): string {
  const [, after = ''] = instructions.split(/^## My role[ \t\r]*$/m);
  const [section = ''] = after.split(/^##? /m);
  return brief(section, 450);
}
