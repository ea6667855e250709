import { myCalendarSection } from '../../org/agent-texts/sections/my-calendar-section.ts';
import { myChatsSection } from '../../org/agent-texts/sections/my-chats-section.ts';
import { pinnedSection } from '../../org/agent-texts/sections/pinned-section.ts';
import { toldLatelySection } from '../../org/agent-texts/sections/told-lately-section.ts';
import { workNearbySection } from '../../org/agent-texts/sections/work-nearby-section.ts';
import { currentTaskSection } from '../../org/agent-texts/tasks/current-task-section.ts';
import { myQuestsSection } from '../../org/agent-texts/tasks/my-quests-section.ts';
import { relatedWorkSection } from '../../org/agent-texts/tasks/related-work-section.ts';
import type { Services } from '../../services.ts';
import { guarded } from '../../storage/log/log.ts';
import { personZone } from '../../storage/person-zone.ts';
import { teamNowSection } from '../check-ins/team-now-section.ts';
import type { TurnWork } from '../dispatch/claim-work.ts';

const sectionOrder = [
  'now',
  'split',
  'call',
  'environment',
  'models',
  'work-nearby',
  'chats',
  'told',
  'splits',
  'part-lines',
  'team',
  'home',
  'pinned',
  'quests',
  'calendar',
  'task',
  'related',
  'memory',
  'context',
] as const;

type SectionKey = (typeof sectionOrder)[number];
type Subject = Pick<TurnWork, 'agent' | 'conversationId' | 'taskId' | 'split'>;

/** A part of a split does one piece of work: the agent's other affairs stay with its main turn. */
const mainTurnOnly: readonly SectionKey[] = [
  'call',
  'splits',
  'team',
  'quests',
  'calendar',
  'related',
  'memory',
  'context',
];

/** The sections of a prompt that change from turn to turn. One that fails or has nothing to say is left out. */
export function volatileSections(services: Services, subject: Subject): { key: SectionKey; text: string }[] {
  const writers = sectionWriters(services, subject);
  return sectionOrder.flatMap((key) => {
    const write = subject.split && mainTurnOnly.includes(key) ? undefined : writers[key];
    const text = write && guarded(services.log, 'prompt section failed', write, { key, agentId: subject.agent.id });
    return text?.trim() ? { key, text: services.secrets.redact(text) } : [];
  });
}

/** A key without a writer belongs to something that is not built yet. */
function sectionWriters(services: Services, subject: Subject): Partial<Record<SectionKey, () => string | undefined>> {
  const { agent, conversationId, taskId } = subject;
  const zone = personZone(services);
  return {
    'work-nearby': () => workNearbySection(services, agent),
    chats: () => myChatsSection(services, agent.id, conversationId),
    told: () => toldLatelySection(services, agent.id),
    team: () => teamNowSection(services, agent.id),
    pinned: () => pinnedSection(services, agent, zone, conversationId, services.modes.get(agent.mode)),
    quests: () => myQuestsSection(services, agent.id, zone),
    calendar: () => myCalendarSection(services, agent.id, zone),
    task: () => taskId && currentTaskSection(services, taskId, agent.id, zone),
    related: () => conversationId && relatedWorkSection(services, agent.id, conversationId, zone),
  };
}
