import { isDeepStrictEqual } from 'node:util';
import {
  type OwnChoices,
  ownChoiceNames,
  ownChoices,
  ownInChat,
  ownInChatPatch,
  ownSetting,
  readOwnChoices,
} from '../../../common/chats/own-in-chat.ts';
import { jsonObject } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { isUnknownPeerMethod } from '../../devices/link/unknown-peer-method.ts';
import type { Services } from '../../services.ts';
import { ownSettingsIn } from '../../storage/settings/registry/registry.ts';
import { canonicalHash } from '../../storage/sync-units/canonical-hash.ts';
import { refuseFlood } from '../../visibility/bring-limit.ts';
import { companyPcOf, companysAmong } from '../../visibility/company-chats.ts';
import { holdsCompany } from '../../visibility/partner.ts';
import { ChangeTimes, isUnset } from '../kinds/dated-values.ts';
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
  chats: Record<string, OwnChoices>;
  /** When each was chosen: they may have several PCs. Versions before 0.3.62 don't say. */
  at: Record<(typeof sections)[number] | 'chats', Record<string, number>>;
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
  let known: Choices | undefined;
  let told: Choices | undefined;

  async function tell(): Promise<void> {
    if (!pcs.isMembers()) return;
    const choices = choicesHere(services);
    known = choices;
    const pc = pcs.ofCompany().find(({ id }) => devices.isOnline(id));
    if (!pc || isDeepStrictEqual(choices, told)) return;
    told = choices;
    try {
      await devices.call(pc.id, 'people.notices', choices);
    } catch (error) {
      // An older version sends them all notices.
      if (isUnknownPeerMethod(error)) return;
      told = undefined;
      throw error;
    }
  }
  const tellSoon = () => void guardedAsync(log, 'the company was not told which notices its member wants', tell);
  const stops = [
    bus.on('settings.updated', tellSoon),
    bus.on('conversation.upserted', ({ id, settings }) => {
      const isSame = isDeepStrictEqual(ownChoices(settings), ownChoices(known?.chats[id] ?? {}));
      if (!isSame && companyPcOf(services, id)) tellSoon();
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

function choicesHere(services: Needs): Choices {
  const { db, kv, settings } = services;
  const times = new ChangeTimes(services, 'sync.notice-times');
  const timesOf = (what: keyof Choices['at'], values: JsonObject) => {
    const prints = Object.entries(values).map(([name, value]) => [name, isUnset(value) ? '' : canonicalHash(value)]);
    const now = times.of(what, Object.fromEntries(prints));
    times.note(what, Object.fromEntries(prints), now);
    return now;
  };
  const ownIn = (section: (typeof sections)[number]) =>
    pick({ ...settings.get()[section] } as JsonObject, ownSettingsIn(section));
  const isAnySet = ownChoiceNames.map((name) => `settings ->> '$.${name}' IS NOT NULL`).join(' OR ');
  const rows = db.all(`SELECT id, settings FROM conversations WHERE ${isAnySet} ORDER BY id`);
  const ids = companysAmong(
    { kv },
    'conversations',
    rows.map(({ id }) => String(id)),
  );
  const set = rows
    .filter(({ id }) => ids.has(String(id)))
    .map((row) => [String(row.id), ownChoices(jsonObject<ChatSettings>(row.settings) ?? {})] as const);
  const chats = Object.fromEntries(set.slice(0, maxChats));
  const [notifications, calls] = [ownIn('notifications'), ownIn('calls')];
  return {
    settings: { notifications, calls },
    chats,
    at: {
      notifications: timesOf('notifications', notifications),
      calls: timesOf('calls', calls),
      chats: timesOf('chats', chats),
    },
  };
}

function takeChoices(services: Needs, deviceId: string, { settings: chosen, chats: sent, at }: JsonObject) {
  const { chats, clock, db, pcs, people } = services;
  const pc = pcs.store.get(deviceId);
  const person = people.repo.get((pc && pcs.memberAt(pc)) ?? '');
  if (!person || person.status === 'revoked')
    throw new OstrelError('forbidden', 'Only members of the company choose their notices in it.');
  refuseFlood(services, person.id, 'changes');
  // Made a CEO since, they choose on the PC that has all of the company.
  if (holdsCompany(services, person.id)) return { ok: true };
  // A clock that is ahead must not keep later choices out.
  const timesOf = (what: keyof Choices['at']): Record<string, number> | undefined => {
    if (!isPlainObject(at)) return undefined;
    const times = Object.entries(asObject(at[what]));
    return Object.fromEntries(times.map(([name, time]) => [name, Math.min(asNumber(time) ?? 0, clock.now())]));
  };
  for (const section of sections) {
    const values = pick(asObject(asObject(chosen)[section]), ownSettingsIn(section));
    if (JSON.stringify(values).length <= maxLength)
      holdSettingsOf(services, section, person.id, values, timesOf(section));
  }
  const [wanted, times] = [asObject(sent), timesOf('chats')];
  const isSet = `SELECT id FROM conversations WHERE settings -> ('$."' || ? || '"') IS NOT NULL`;
  const named = times
    ? Object.keys(times)
    : [...db.all(isSet, [ownSetting(person.id)]).map(({ id }) => String(id)), ...Object.keys(wanted)];
  for (const id of new Set(named.slice(0, 2 * maxChats))) {
    const settings = chats.isMember(id, person.id) ? chats.get(id)?.settings : undefined;
    if (!settings) continue;
    const chosenThere = readOwnChoices(asObject(wanted[id]));
    const at = times ? times[id] : clock.now();
    const before = ownInChat(settings, person.id);
    const isChange = !isDeepStrictEqual(ownChoices(before), chosenThere);
    if (isChange && (at ?? 0) > (before.at ?? Number.NEGATIVE_INFINITY))
      chats.update(id, { settings: ownInChatPatch(person.id, { ...chosenThere, at }) }, humanId);
  }
  return { ok: true };
}
