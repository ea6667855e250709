import { humanId, isPersonId } from '../../common/ids.ts';
import { nameAmong, type Trait } from '../../common/named.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';
import type { Task } from '../../common/records/task.ts';
import { describeSchedule } from '../../common/schedules/schedule-for-agents.ts';
import { brief } from '../../common/text/cut-text.ts';
import { quoted } from '../../common/text/wording.ts';
import { dateAndTime, whenLabel } from '../../common/time/format-time.ts';
import { localDate } from '../../common/time/local-time.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { chatTitleOf } from './chat-title-of.ts';
import { type ColleagueTurnNeeds, colleagueView } from './colleague-turn.ts';
import { knownMemberName } from './member-names.ts';

export type NamingNeeds = ColleagueTurnNeeds &
  Pick<Services, 'settings' | 'agents' | 'chats' | 'tasks' | 'people' | 'files'> &
  OwnersThings;

/**
 * What the owner calls a person, an agent, a chat, a to-do, a space, a file or something of their own, told from its
 * namesakes. Where a turn reads it too, there is no name for what its people may not know, and no sign of such a namesake.
 */
export function nameForReader(services: NamingNeeds, runId: string | undefined, id: string): string | undefined {
  const { agents, people, tasks, chats, files } = services;
  const view = colleagueView(services, runId);
  const agent = agents.get(id);
  if (agent)
    return nameHere(
      agent,
      agents.list(),
      (one) => view?.seesAgent(one),
      ({ role }) => role,
    );
  const person = isPersonId(id) ? people.repo.get(id) : undefined;
  if (person)
    return nameHere(
      person,
      people.repo.list(),
      (one) => view?.seesPerson(one),
      ({ title }) => title,
    );
  if (id === humanId) return knownMemberName(services, id);
  const task = tasks.repo.get(id);
  if (task) return view?.sees(task) === false ? undefined : todoName(task, personZone(services));
  const space = agents.spaces.get(id);
  if (space) return view?.seesSpace(id) === false ? undefined : space.name;
  const file = files.get(id);
  if (file) {
    const savedAt = ({ createdAt }: StoredFile) => dateAndTime(createdAt, personZone(services));
    const name = nameHere(file, files.namesakes(file.name), (one) => view?.seesFile(one.id), savedAt);
    return name && titled(name);
  }
  if (!chats.get(id)) return view ? undefined : ownersThingName(services, id);
  if (view && view.readsFrom(id) === undefined) return undefined;
  return titled(chatTitleOf(services, id, humanId));
}

/** Nothing where the reader may not know of it. Of its namesakes, they are told of those that they know. */
function nameHere<Thing extends { id: string; name: string; createdAt: number }>(
  thing: Thing,
  all: readonly Thing[],
  sees: (thing: Thing) => boolean | undefined,
  trait: Trait<Thing>,
): string | undefined {
  if (sees(thing) === false) return undefined;
  const others = all.filter((one) => one.id !== thing.id && sees(one) !== false);
  const since = ({ createdAt }: Thing) => `since ${localDate(createdAt, undefined)}`;
  return nameAmong(thing.id, [thing, ...others], ({ name }) => brief(name, 50), [trait, since]);
}

/** "Eye drops" may come twice a day. */
function todoName({ title, at, minutes }: Task, zone: string): string {
  return titled(title) + (at === undefined ? '' : ` (${whenLabel({ at, minutes }, zone, at)})`);
}

/** Strangers name files and groups: what they write must not end the name and go on as the question. */
function titled(name: string): string {
  return quoted(name.replaceAll('"', "'"), 80);
}

type OwnersThings = Pick<Services, 'secrets' | 'calendarSources' | 'accounts' | 'apps' | 'scheduler' | 'pcs'>;

/** What the owner calls something that is theirs alone: never for a turn that others read. */
function ownersThingName(services: OwnersThings, id: string): string | undefined {
  const name =
    services.secrets.nameOf(id) ??
    services.calendarSources.nameOf(id) ??
    accountOrApp(services, id) ??
    services.pcs.nameOf(id);
  if (name) return quoted(name.replaceAll('"', "'"), 120);
  const note = services.scheduler.get(id);
  return note ? `${quoted(note.title, 80)} (${describeSchedule(note.spec)})` : services.calendarSources.entryNameOf(id);
}

function accountOrApp({ accounts, apps }: OwnersThings, id: string): string | undefined {
  if (!accounts.get(id)) return apps.list().find((app) => app.id === id)?.name;
  return nameAmong(id, accounts.list(), ({ label }) => label, [({ email }) => email, ({ provider }) => provider]);
}
