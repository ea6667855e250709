import { humanId, isPersonId } from '../../common/ids.ts';
import { nameAmong } from '../../common/named.ts';
import type { StoredFile } from '../../common/records/stored-file.ts';
import type { Task } from '../../common/records/task.ts';
import { byteSizeText } from '../../common/sizes.ts';
import { brief } from '../../common/text/cut-text.ts';
import { quoted } from '../../common/text/wording.ts';
import { dateAndTime, whenLabel } from '../../common/time/format-time.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { chatTitleOf } from './chat-title-of.ts';
import { type ColleagueTurnNeeds, colleagueView } from './colleague-turn.ts';
import { knownMemberName } from './member-names.ts';
import { type OwnersThings, ownersThingName } from './owners-things.ts';

export type NamingNeeds = ColleagueTurnNeeds &
  Pick<Services, 'settings' | 'agents' | 'chats' | 'tasks' | 'people' | 'files'> &
  OwnersThings;

type View = ReturnType<typeof colleagueView>;

/**
 * What the owner calls a person, an agent, a chat, a to-do, a space, a file or something of their own, told from its
 * namesakes. Where a turn reads it too, there is no name for what its people may not know, and no sign of such a namesake.
 */
export function nameForReader(services: NamingNeeds, runId: string | undefined, id: string): string | undefined {
  const { agents, people, tasks, chats, files } = services;
  const view = colleagueView(services, runId);
  const agent = agents.get(id);
  if (agent) return view?.seesAgent(agent) === false ? undefined : agent.name;
  const person = isPersonId(id) ? people.repo.get(id) : undefined;
  if (person) return view?.seesPerson(person) === false ? undefined : person.name;
  if (id === humanId) return knownMemberName(services, id);
  const task = tasks.repo.get(id);
  if (task) return view?.sees(task) === false ? undefined : todoName(task, personZone(services));
  const space = agents.spaces.get(id);
  if (space) return view?.seesSpace(id) === false ? undefined : space.name;
  const file = files.get(id);
  if (file) return view?.seesFile(id) === false ? undefined : titled(fileName(services, file, view));
  if (!chats.get(id)) return view ? undefined : ownersThingName(services, id);
  if (view && view.readsFrom(id) === undefined) return undefined;
  return titled(chatTitleOf(services, id, humanId));
}

/** Each customer has an "Offer.pdf". */
function fileName({ files, settings }: NamingNeeds, { id, name }: StoredFile, view: View): string {
  const known = files.namesakes(name).filter((one) => one.id === id || view?.seesFile(one.id) !== false);
  const savedAt = ({ createdAt }: StoredFile) => dateAndTime(createdAt, personZone({ settings }));
  return nameAmong(id, known, () => brief(name, 50), [savedAt, ({ size }) => byteSizeText(size)]) ?? name;
}

/** "Eye drops" may come twice a day. */
function todoName({ title, at, minutes }: Task, zone: string): string {
  return titled(title) + (at === undefined ? '' : ` (${whenLabel({ at, minutes }, zone, at)})`);
}

/** Strangers name files and groups: what they write must not end the name and go on as the question. */
function titled(name: string): string {
  return quoted(name.replaceAll('"', "'"), 80);
}
