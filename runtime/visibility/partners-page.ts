// The page of every PC calls its own person "human". At a partner's PC the records call the owner so, and the partner by the id of
// their entry: what the page asks and reads there is put into its words at this one place.
import { isDirectChat } from '../../common/chats/direct-pair.ts';
import { ownChoices, ownInChat, parentFor } from '../../common/chats/own-in-chat.ts';
import type { EachField } from '../../common/columns.ts';
import { humanId, ownerEntryId } from '../../common/ids.ts';
import { asObject, isPlainObject, type JsonObject } from '../../common/json.ts';
import type { ChatSummary } from '../../common/records/conversation.ts';
import type { Person } from '../../common/records/person.ts';
import type { Settings } from '../../common/settings/settings.ts';
import type { Services } from '../services.ts';
import { ConversationStore } from '../storage/chats/conversation-store.ts';
import { colleagueUnread } from './chat-access.ts';
import { idForColleague, idFromColleague } from './ids-for-colleague.ts';

type Needs = Pick<Services, 'db' | 'people' | 'numbers'>;
type View = (id: string) => string;
type Profile = Settings['profile'];

/** The fields that name people. All others are kinds, words, or ids of other things. */
const naming =
  /^(id|by|who|to|from|asks|owner|person|people|members|mentions|directPair|givers|behind|partner|had|add|remove|waitsFor|namedBy)$|(Id|Ids|By)$/;
const ofPeople = ['people.list', 'person.upserted'];
const ofChats = ['conversation.upserted', 'chats.list', 'chats.get', 'chats.thread', 'chats.direct'];
/** What each PC keeps for its own person alone, whom it calls "human" everywhere. */
const ofThisPc = /^(calendar|pane|tabs|side|browser|pointers)\./;

/** Of the profile in the company's settings, a partner has these for themselves. They stand in their own entry. */
export const ownInProfile = {
  name: ({ name }) => name,
  avatarFileId: ({ avatar: { kind, value } }) => (kind === 'image' ? value : undefined),
} satisfies { [Field in keyof Profile]?: (person: Person) => Profile[Field] };

export class PartnersPage {
  constructor(
    private readonly services: Needs,
    private readonly personId: string,
  ) {}

  /** What the page says, as the records have it. */
  asked(method: string, params: unknown): unknown {
    if (ofThisPc.test(method)) return params;
    return renamed(params, (id) => idFromColleague(this.personId, id));
  }

  /** The answer to a method, or an event's data. */
  shown(name: string, data: unknown): unknown {
    const { personId } = this;
    if (name.startsWith('settings.')) return this.#settings(data);
    if (ofThisPc.test(name)) {
      const own = renamed(data, (id) => (id === personId ? humanId : id));
      const { tasks } = asObject(data);
      return tasks ? { ...asObject(own), tasks: this.shown('tasks', tasks) } : own;
    }
    if (ofPeople.includes(name)) return renamed(this.#people(data), (id) => idForColleague(personId, id), personId);
    const chats = (ofChats.includes(name) ? [data].flat() : []) as ChatSummary[];
    const own = chats.map((chat) => this.#chat(chat));
    const all = chats.length === 0 ? data : Array.isArray(data) ? own : own[0];
    return renamed(all, (id) => idForColleague(personId, id), personId);
  }

  /**
   * The owner goes by the name in the company's settings. Until these arrive, the partner's own stands there, which nobody else
   * in the company has: the company's lists, which came first, say how the owner is called.
   */
  #people(data: unknown): unknown {
    if (Array.isArray(data)) return data.map((person) => this.#people(person));
    const { numbers } = this.services;
    const { id, name } = asObject(data);
    if (id !== humanId || name !== numbers.userOf(this.personId)?.name) return data;
    return { ...asObject(data), name: numbers.userOf(humanId)?.name ?? name };
  }

  /** With what they have not read there, and have set for themselves. A chat between two others is listed with those of the team, to be read. */
  #chat(chat: ChatSummary): ChatSummary {
    const member = chat.members.find(({ memberId }) => memberId === this.personId);
    const { unread, important } = colleagueUnread(this.services.db, { member, times: 'all' });
    const isOthers = isDirectChat(chat) && !member;
    const store = new ConversationStore(this.services.db);
    const settings = store.get(chat.id)?.settings ?? {};
    const own = ownInChat(settings, this.personId);
    const { pinned = false, archivedAt = chat.archivedAt } = own;
    const parentId = parentFor(settings, this.personId);
    return {
      ...chat,
      archivedAt,
      unread,
      importantUnread: important || undefined,
      pinned,
      settings: {
        ...chat.settings,
        ...ownChoices(own),
        parentId: parentId && store.has(parentId) ? parentId : undefined,
        ...(isOthers && { hiddenFromList: true }),
      },
      ...(isOthers && { ofOthers: true }),
    };
  }

  /** The company's, but for who this is. */
  #settings(data: unknown): unknown {
    const person = this.services.people.get(this.personId);
    if (!person || !isPlainObject(data) || !isPlainObject(data.profile)) return data;
    const { profile, ...settings } = data as unknown as Settings;
    const { company, language, timezone, notes } = profile;
    const own = {
      name: ownInProfile.name(person),
      avatarFileId: ownInProfile.avatarFileId(person),
    } satisfies EachField<Pick<Profile, keyof typeof ownInProfile>>;
    return { ...settings, profile: { ...own, company, language, timezone, notes } satisfies EachField<typeof profile> };
  }
}

/** The same value where nothing in it changes. `personId`: of tasks without an assignee, it says that they are the owner's. */
function renamed(value: unknown, view: View, personId?: string, isNamed = false): unknown {
  if (typeof value === 'string') return isNamed ? view(value) : value;
  if (Array.isArray(value)) {
    const list = value.map((item) => renamed(item, view, personId, isNamed));
    return list.some((item, at) => item !== value[at]) ? list : value;
  }
  if (!isPlainObject(value)) return value;
  const changes: JsonObject = {};
  for (const [key, field] of Object.entries(value)) {
    const own = renamed(field, view, personId, naming.test(key));
    if (own !== field) changes[key] = own;
  }
  if (personId && value.assigneeKind === 'human' && ('title' in value || 'assigneeId' in value)) {
    const { assigneeId } = value;
    if (assigneeId === personId) changes.assigneeId = 'title' in value ? undefined : null;
    else changes.assigneeId = assigneeId ? view(String(assigneeId)) : ownerEntryId;
  }
  return Object.keys(changes).length > 0 ? { ...value, ...changes } : value;
}

/** Nothing where this PC's own person is the one that its records call "human". */
export function partnersPage(services: Needs & Pick<Services, 'pcs'>): PartnersPage | undefined {
  const personId = services.pcs.person();
  return personId === humanId ? undefined : new PartnersPage(services, personId);
}
