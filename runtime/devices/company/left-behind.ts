// What a device wrote goes on being obeyed once the device is out. Each kind of thing that lasts has its entry here, and one
// without an entry does not compile.
import type { EventName, RuntimeEvents } from '../../../common/events.ts';
import { humanId } from '../../../common/ids.ts';
import { scheduleText } from '../../../common/records/schedule.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { agentFiles } from '../../storage/agent-folder.ts';
import type { sharedTops } from '../../sync/files/data/data-path.ts';

export type LeftBehindNeeds = Pick<
  Services,
  'agents' | 'people' | 'settings' | 'skills' | 'calendarSources' | 'scheduler'
>;

/** Where the person looks at it and changes it. */
export const places = {
  texts: { label: 'Settings › AI', route: '#/settings/ai' },
  skills: { label: 'Settings › Skills', route: '#/settings/skills' },
  security: { label: 'Settings › Security', route: '#/settings/security' },
  scheduled: { label: 'Settings › Scheduled', route: '#/settings/scheduled' },
  calendar: { label: 'Settings › Calendar', route: '#/settings/calendar' },
  team: { label: 'Team', route: '#/team' },
  folder: { label: 'the data folder (Settings › About)', route: '#/settings/about' },
} as const;

export interface LeftThing {
  name: string;
  place: keyof typeof places;
}

type FileKind = (services: LeftBehindNeeds, path: readonly string[]) => LeftThing | undefined;

const skill: FileKind = (_, [name]) => (name ? { name: `the skill ${name}`, place: 'skills' } : undefined);

/** By the folder in which it lies. */
export const leftFiles: Record<(typeof sharedTops)[number], FileKind | 'orders nobody' | 'an app'> = {
  prompts: (_, path) => ({ name: `the text “${stemOf(path)}”`, place: 'texts' }),
  modes: (_, path) => ({ name: `the mode “${stemOf(path)}”`, place: 'skills' }),
  agents: ({ agents }, [agentId = '', file = '']) => {
    const isOrder = file === agentFiles.system || file === 'prompts';
    const agent = isOrder ? agents.get(agentId) : undefined;
    return agent && { name: `the instructions of ${agent.name}`, place: 'team' };
  },
  security: (_, path) => ({ name: `what agents read about “${stemOf(path)}”`, place: 'security' }),
  skills: skill,
  'agent-skills': (services, [, , ...path]) => skill(services, path),
  pages: (_, path) => ({ name: `the page “${stemOf(path)}”`, place: 'folder' }),
  memory: 'orders nobody',
  'theme.css': 'orders nobody',
  'connectors/mcp.json': 'an app',
  'connectors/mail.json': 'an app',
};

interface RecordKind<Name extends EventName> {
  /** What there is, or what the event tells of: each with what makes another one of it when it changes. */
  read(services: LeftBehindNeeds, event?: RuntimeEvents[Name]): (readonly [id: string, state: unknown])[];
  /** Nothing once it is gone. */
  find(services: LeftBehindNeeds, id: string): LeftThing | undefined;
}

/** Followed in `opened-ways.ts`, with whoever may speak in a chat. */
type Connection = 'account.upserted' | 'apps.changed' | 'bridge.upserted';

/** Each follows from a file, which has its entry above. */
type OfFile =
  | 'apps.problems'
  | 'securityTexts.changed'
  | 'theme.updated'
  | 'pages.updated'
  | 'agentCore.changed'
  | 'modes.changed'
  | 'knowledge.upserted'
  | 'knowledge.sharing';

/** Said or asked once: it stands in a chat, on the Tasks page or in the calendar, and ends there. */
type Said =
  | 'conversation.upserted'
  | 'draft.replaced'
  | 'message.created'
  | 'message.updated'
  | 'block.state'
  | 'notes.updated'
  | 'external.mention'
  | 'media.upserted'
  | 'task.upserted'
  | 'calendar.upserted'
  | 'space.upserted'
  | 'tabs.changed';

/** Something has ended. */
type Gone =
  | 'agent.removed'
  | 'person.removed'
  | 'conversation.removed'
  | 'message.removed'
  | 'external.revoked'
  | 'knowledge.removed'
  | 'task.removed'
  | 'schedule.removed'
  | 'calendar.removed'
  | 'account.removed';

/** Of devices, which are removed themselves, or of what only happens now. */
type Passing =
  | 'numbers.changed'
  | 'ids.moved'
  | 'sync.seen'
  | 'remote.updated'
  | 'device.upserted'
  | `phoneUse.${string}`
  | 'people.piles'
  | 'person.notice'
  | `calls.${string}`
  | 'voice.pull'
  | 'models.updated'
  | 'account.sign_in_failed'
  | 'usage.updated'
  | 'agent.activity'
  | 'work.state'
  | 'computer.activity'
  | `run.${string}`
  | 'split.upserted'
  | 'tabs.position'
  | `browser.${string}`
  | 'pointers.changed'
  | 'update.state'
  | 'relay.updated'
  | 'pwa.updated'
  | 'notify'
  /** Agents use them, and do nothing on their word. */
  | 'secrets.changed';

type Lasting = Exclude<EventName, Connection | OfFile | Said | Gone | Passing>;

export const leftRecords: { [Name in Lasting]: RecordKind<Name> } = {
  'skills.changed': {
    read: ({ skills }) => skills.list().map(({ name, updatedAt }) => [name, updatedAt]),
    find: ({ skills }, name) => (skills.get(name) ? { name: `the skill ${name}`, place: 'skills' } : undefined),
  },
  'schedule.upserted': {
    read: (_, event) => (event ? [[event.id, [event.title, event.spec, event.payload, event.active]]] : []),
    find({ scheduler }, id) {
      const planned = scheduler.list().find((one) => one.id === id);
      if (!planned?.active) return undefined;
      return { name: `the planned line “${firstChars(scheduleText(planned), 40)}”`, place: 'scheduled' };
    },
  },
  'calendar.sources': {
    read: ({ calendarSources }) => calendarSources.list(humanId).map(({ id }) => [id, '']),
    find({ calendarSources }, id) {
      const source = calendarSources.list(humanId).find((one) => one.id === id);
      return source && { name: `the calendar ${source.label}`, place: 'calendar' };
    },
  },
  'settings.updated': {
    read: ({ settings }) => [['security', settings.get().security]],
    find: () => ({ name: 'what agents may do', place: 'security' }),
  },
  'agent.upserted': {
    read: ({ agents }, event) => (event ? [event] : agents.list()).map(({ id }) => [id, '']),
    find({ agents }, id) {
      const agent = agents.get(id);
      return agent && agent.archivedAt === undefined ? { name: `the agent ${agent.name}`, place: 'team' } : undefined;
    },
  },
  'person.upserted': {
    read: ({ people }, event) => (event ? [event] : people.list()).map(({ id, role }) => [id, role]),
    find({ people }, id) {
      const person = people.list().find((one) => one.id === id);
      const leads = person?.role === 'ceo' && person.status !== 'revoked' && id !== humanId;
      return leads ? { name: `${person.name} as somebody who leads the company`, place: 'team' } : undefined;
    },
  },
};

function stemOf(path: readonly string[]): string {
  return (path.at(-1) ?? '').replace(/\.\w+$/, '');
}
