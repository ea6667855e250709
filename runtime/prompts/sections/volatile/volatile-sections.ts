import { errorText } from '../../../../common/errors.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { isSplitThread, splitIdOf } from '../../../../common/threads.ts';
import type { Turns } from '../../../../machine/in-turns.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { fromMyMemorySection } from '../../../memory/companion/hints.ts';
import { modelsPromptLine, usableModels } from '../../../models/tools/list/models-prompt-line.ts';
import { chatLabel } from '../../../org/agent-texts/sections/chat-label.ts';
import { myCalendarSection } from '../../../org/agent-texts/sections/my-calendar-section.ts';
import { myChatsSection } from '../../../org/agent-texts/sections/my-chats-section.ts';
import { pinnedSection } from '../../../org/agent-texts/sections/pinned-section.ts';
import { toldLatelySection } from '../../../org/agent-texts/sections/told-lately-section.ts';
import { workNearbySection } from '../../../org/agent-texts/sections/work-nearby-section.ts';
import { currentTaskSection } from '../../../org/agent-texts/tasks/current-task-section.ts';
import { myQuestsSection } from '../../../org/agent-texts/tasks/my-quests-section.ts';
import { relatedWorkSection } from '../../../org/agent-texts/tasks/related-work-section.ts';
import { otherClocks, timeLine } from '../../../org/agent-texts/time-line.ts';
import type { Services } from '../../../services.ts';
import { gapLine } from '../../../storage/gap-in-records.ts';
import { personZone } from '../../../storage/person-zone.ts';
import { teamNowSection } from '../../../turns/check-ins/team-now-section.ts';
import { contextSizeSection } from '../../../turns/ledger/fold/context-size-section.ts';
import type { TurnReader } from '../../../turns/reader/turn-reader.ts';
import { colleaguesBehind } from '../../../visibility/colleague-turn.ts';
import { homeSection } from '../../home/home-section.ts';
import { liveEnvironment } from '../environment/live-environment.ts';
import type { PromptRequest, SystemSection } from '../prompt.ts';
import { reachOf } from '../reach.ts';
import { otherPartsSection, partLinesSection } from './part-lines-section.ts';
import { type PartPlace, splitSection } from './split-section.ts';
import { splitsSection } from './splits-section.ts';

/**
 * In this order. A part of a split does one piece of work: the agent's other affairs stay with its main turn.
 */
const sections = {
  now: 'parts, too',
  split: 'parts, too',
  call: 'main turn',
  environment: 'parts, too',
  models: 'parts, too',
  'work-nearby': 'parts, too',
  chats: 'parts, too',
  told: 'parts, too',
  splits: 'main turn',
  'part-lines': 'parts, too',
  team: 'main turn',
  home: 'parts, too',
  pinned: 'parts, too',
  quests: 'main turn',
  calendar: 'main turn',
  task: 'parts, too',
  related: 'main turn',
  memory: 'main turn',
  context: 'main turn',
} as const;
type SectionKey = keyof typeof sections;

/**
 * The sections that change from turn to turn, without secrets. One with nothing to say is left out. What one costs must not grow
 * with the company (`npm run bench prompt`).
 */
export function* volatileSections(services: Services, request: PromptRequest): Turns<SystemSection[]> {
  const writers = sectionWriters(services, request);
  const isPart = isSplitThread(request.thread);
  const written: SystemSection[] = [];
  for (const name of Object.keys(sections) as SectionKey[]) {
    if ((isPart && sections[name] === 'main turn') || (name === 'memory' && request.withoutNotes)) continue;
    const writer = writers[name];
    if ('forOwner' in writer && !request.reader.isOwner) continue;
    const textOf = () => ('forOwner' in writer ? writer.forOwner : writer.forAll)(request.reader);
    const write = () => services.secrets.redact(textOf() ?? '');
    const text = guarded(services.log, 'prompt section failed', write, { name, agentId: request.agent.id });
    if (text === undefined) written.push({ name, text: '', failed: true });
    else if (text.trim()) written.push({ name, text });
    yield;
  }
  return written;
}

/**
 * What the owner and other agents are at is no business of the colleagues whom a turn works for. So each section says whether it
 * is for them as well, and is then told who reads it.
 */
type Write = (reader: TurnReader) => string | undefined;

type Writer = { forOwner: Write } | { forAll: Write };

function sectionWriters(services: Services, request: PromptRequest): Record<SectionKey, Writer> {
  const { agent, mode, conversationId, taskId, thread } = request;
  const { tools, caps } = reachOf(services, request);
  const zone = personZone(services);
  // These sections say how to reach the parts.
  const reachesParts = tools.has('agents.split_tell') && tools.has('agents.split_results');
  const place = isSplitThread(thread) ? placeOf(services, thread) : undefined;
  const hasOwnTools = caps.ownTools !== undefined && !caps.noShell;
  return {
    now: { forAll: () => nowSection(services, request, zone) },
    split: { forAll: () => (isSplitThread(thread) ? splitSection(agent.name, place, tools) : '') },
    call: { forAll: () => services.calls.live.toAgents.section(agent.id) },
    environment: { forAll: (reader) => liveEnvironment(services, agent, tools, reader) },
    models: { forAll: () => modelsSection(services, request, tools) },
    'work-nearby': { forOwner: () => workNearbySection(services, agent) },
    chats: { forOwner: (reader) => myChatsSection(services, reader, conversationId) },
    told: { forOwner: (reader) => toldLatelySection(services, reader) },
    splits: { forOwner: () => (reachesParts ? splitsSection(services, request) : '') },
    'part-lines': {
      forOwner() {
        if (!reachesParts) return '';
        return isSplitThread(thread) ? otherPartsSection(services, place) : partLinesSection(services, request);
      },
    },
    team: { forOwner: () => teamNowSection(services, agent.id) },
    home: {
      forAll: ({ isOwner }) =>
        isOwner || readsHome(services, request) ? homeSection(services, agent, mode.key, hasOwnTools) : '',
    },
    pinned: { forAll: () => pinnedSection(services, request, zone) },
    quests: { forOwner: (reader) => myQuestsSection(services, reader, zone) },
    calendar: { forOwner: (reader) => myCalendarSection(services, reader, zone) },
    task: { forAll: (reader) => taskId && currentTaskSection(services, taskId, reader, zone, conversationId) },
    related: {
      forOwner: (reader) => conversationId && relatedWorkSection(services, reader, conversationId, zone, taskId),
    },
    memory: { forAll: () => fromMyMemorySection(services, agent.id, thread, request.runId) },
    context: { forAll: () => contextSizeSection(services, { agentId: agent.id, thread }) },
  };
}

function placeOf({ splits, log }: Services, thread: string): PartPlace | undefined {
  try {
    const place = splits.get(splitIdOf(thread));
    return place?.split.worktree ? { ...place, folder: splits.turnFor(place.split.id)?.cwd } : place;
  } catch (error) {
    log.debug('split facts unavailable', { thread, error: errorText(error) });
    return undefined;
  }
}

/** The time, what the turn is about, who hears its closing text, and where others' turns make files. */
function nowSection(services: Services, request: PromptRequest, zone: string): string {
  const { agent, conversationId, thread, hearers, newFiles } = request;
  const chat = conversationId && !thread.startsWith('split:') ? services.chats.summaryIfAny(conversationId) : undefined;
  return asLines([
    '## Now',
    `${timeLine(services)} My id is ${agent.id}.`,
    ...otherClocks(services, request.runId ? colleaguesBehind(services, request.runId) : []),
    chat && `This turn's chat: ${chat.id} · ${chatLabel(services, chat, agent.id)}`,
    hearers,
    newFiles && `New files go into ${newFiles}, where nobody has to allow them.`,
    gapLine(services, zone),
  ]);
}

/** What the turn runs on, so that an agent neither guesses its model nor grinds on with one that is too small. */
function modelsSection(
  services: Services,
  { agent, route }: Pick<PromptRequest, 'agent' | 'route'>,
  tools: ReadonlySet<string>,
): string {
  const model = services.catalog.get(route.modelId);
  if (!model) return '';
  const effort = model.efforts.length > 0 ? `, effort ${route.effort}` : '';
  const choices = tools.has('models.list') ? '; models.list shows the choices' : '';
  return asLines([
    '## My model',
    `I run on ${model.name} (${model.id}; tier ${model.tier}${effort}).`,
    tools.has('model.set') &&
      `When the work needs a stronger model, or a cheaper one would do, I change it with model.set${choices}.`,
    tools.has('model.set') && modelsPromptLine(usableModels(services, agent.id), services.runs.modelUses()),
  ]);
}

/** The instructions and skills in a project are told to those who may read its files. */
function readsHome({ agentCore, security }: Services, { agent, runId }: PromptRequest): boolean {
  const path = agentCore.homes.state(agent.id)?.path;
  return path !== undefined && security.check({ agentId: agent.id, runId, capability: 'read', path }) === 'open';
}
