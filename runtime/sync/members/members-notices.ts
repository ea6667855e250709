import { isDeepStrictEqual } from 'node:util';
import { type OwnInChat, ownInChat, ownInChatPatch, ownSetting } from '../../../common/chats/own-in-chat.ts';
import { jsonObject } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { type ChatSettings, chatNotificationLevels } from '../../../common/records/conversation.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { ownSettingsIn } from '../../storage/settings/registry/registry.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { companysAmong } from '../../visibility/company-chats.ts';
import { holdsCompany } from '../../visibility/partner.ts';
import { hasSettingsOf, holdSettingsOf } from '../kinds/settings/settings-kind.ts';
import { pick } from './record-for-member.ts';

type Needs = Pick<
  Services,
  'bus' | 'chats' | 'clock' | 'db' | 'devices' | 'kv' | 'log' | 'numbers' | 'pcs' | 'people' | 'settings' | 'sync'
>;

/** What says when a person's phones sound. */
const sections = ['notifications', 'calls'] as const;

/** What a member has chosen on their own PC. */
interface Choices {
  settings: Record<(typeof sections)[number], JsonObject>;
  /** Of the company's chats. */
  chats: Record<string, Pick<OwnInChat, 'notifications' | 'sound'>>;
}

const maxLength = 8000;
const maxChats = 1000;

/**
 * The company's PCs send notices to a member's phones, also while the member's PC is off: so that one tells them what its person
 * wants to hear of, and when.
 */
export function tellOwnNotices(services: Needs): () => void {
  const { bus, devices, log, pcs, sync } = services;
  devices.register('people.notices', (sent, caller) => takeChoices(services, caller, asObject(sent)));
  let told: Choices | undefined;

  async function tell(): Promise<void> {
    const pc = pcs.ofCompany().find(({ id }) => devices.isOnline(id));
    if (!pc) return;
    const choices = choicesHere(services);
    if (isDeepStrictEqual(choices, told)) return;
    told = choices;
    try {
      await devices.call(pc.id, 'people.notices', choices);
    } catch (error) {
      // An older version sends them all notices.
      if (error instanceof OstrelError && error.message.startsWith('Unknown peer method')) return;
      told = undefined;
      throw error;
    }
  }
  const tellSoon = () => void guardedAsync(log, 'the company was not told which notices its member wants', tell);
  const stops = [
    bus.on('settings.updated', tellSoon),
    bus.on('conversation.upserted', ({ id, settings }) => {
      const { notifications, sound } = told?.chats[id] ?? {};
      if (settings.notifications !== notifications || settings.sound !== sound) tellSoon();
    }),
    sync.links.join({
      steady() {
        told = undefined;
        tellSoon();
      },
    }),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Whether the person has chosen at a PC of their own which notices they want. */
export function hasToldNotices(services: Pick<Services, 'kv' | 'pcs'>, personId: string): boolean {
  return hasSettingsOf(services, 'notifications', personId) && services.pcs.of(personId).length > 0;
}

function choicesHere({ db, kv, settings }: Needs): Choices {
  const ownIn = (section: (typeof sections)[number]) =>
    pick({ ...settings.get()[section] } as JsonObject, ownSettingsIn(section));
  const rows = db.all(`SELECT id, settings FROM conversations
    WHERE settings ->> '$.notifications' IS NOT NULL OR settings ->> '$.sound' IS NOT NULL ORDER BY id`);
  const ids = companysAmong(
    { kv },
    'conversations',
    rows.map(({ id }) => String(id)),
  );
  const chats = rows.flatMap(({ id, settings: stored }) => {
    const { notifications: level, sound } = jsonObject<ChatSettings>(stored) ?? {};
    return ids.has(String(id)) ? [[String(id), { notifications: level, sound }] as const] : [];
  });
  return {
    settings: { notifications: ownIn('notifications'), calls: ownIn('calls') },
    chats: Object.fromEntries(chats.slice(0, maxChats)),
  };
}

function takeChoices(services: Needs, deviceId: string, { settings: chosen, chats: sent }: JsonObject) {
  const { chats, db, pcs, people } = services;
  const pc = pcs.store.get(deviceId);
  const person = people.repo.get((pc && pcs.memberAt(pc)) ?? '');
  if (!person || person.status === 'revoked')
    throw new OstrelError('forbidden', 'Only members of the company choose their notices in it.');
  refuseFlood(services, person.id, 'changes');
  // Made a CEO since, they choose on the PC that has all of the company.
  if (holdsCompany(services, person.id)) return { ok: true };
  for (const section of sections) {
    const values = pick(asObject(asObject(chosen)[section]), ownSettingsIn(section));
    if (JSON.stringify(values).length <= maxLength) holdSettingsOf(services, section, person.id, values);
  }
  const wanted = asObject(sent);
  const isSet = `SELECT id FROM conversations WHERE settings -> ('$."' || ? || '"') IS NOT NULL`;
  const setBefore = db.all(isSet, [ownSetting(person.id)]).map(({ id }) => String(id));
  for (const id of new Set([...setBefore, ...Object.keys(wanted).slice(0, maxChats)])) {
    const settings = chats.isMember(id, person.id) ? chats.get(id)?.settings : undefined;
    if (!settings) continue;
    const { notifications: level, sound } = asObject(wanted[id]);
    const own = {
      notifications: chatNotificationLevels.find((each) => each === level),
      sound: typeof sound === 'boolean' ? sound : undefined,
    };
    const before = ownInChat(settings, person.id);
    if (before.notifications !== own.notifications || before.sound !== own.sound)
      chats.update(id, { settings: ownInChatPatch(person.id, own) }, humanId);
  }
  return { ok: true };
}
