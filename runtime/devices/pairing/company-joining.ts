import { rmSync } from 'node:fs';
import type { Receiver } from '../../../common/devices/crossings.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject, asText, tryParseJson } from '../../../common/json.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { withChangeAuthor } from '../../security/changes/change-author.ts';
import type { Services } from '../../services.ts';
import { agentFolderPath } from '../../storage/agent-folder.ts';
import { suspendMarking } from '../../storage/sync-units/mark-changes.ts';
import { settingsDividedFor } from '../../sync/kinds/settings/settings-kind.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { keepOwnPast } from '../company/keep-own-past.ts';
import { settleDeviceRows } from '../company/relations.ts';
import { type DeviceInfo, readDeviceInfo } from '../mesh/device-info.ts';
import { type ReadAnswer, readCompanyAnswer } from './read-company-answer.ts';
import { takeSecureMode } from './take-secure-mode.ts';

const untouched = `SELECT id, space_id AS space FROM agents WHERE updated_at = created_at AND template = 'manager'
  AND (SELECT count(*) FROM agents) = 1
  AND NOT EXISTS (SELECT 1 FROM messages) AND NOT EXISTS (SELECT 1 FROM tasks) AND NOT EXISTS (SELECT 1 FROM runs)`;

export type CompanyJoiningNeeds = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'paths'
  | 'host'
  | 'db'
  | 'kv'
  | 'bus'
  | 'settings'
  | 'numbers'
  | 'pcs'
  | 'notifications'
  | 'agentCore'
  | 'devices'
  | 'workStop'
>;

/** A company that has taken this device in, as long as this device has taken nothing of it. */
export interface JoinOffer {
  company: string;
  /** Whose device this one becomes. */
  person: string;
  /** Whose device took this one in. */
  owner: string;
  /** At which somebody said yes. Older companies don't say. */
  acceptedAt: string;
  /** As whose PC, which says what it shares with the others. */
  joinsAs: Receiver;
  /** Who owns the company. */
  leader: string;
  /** Gives what the person still has to do. */
  take(): Promise<string | undefined>;
}

export interface Joining {
  /** As the device gave it that accepted this one. */
  answer: unknown;
  from: DeviceInfo;
  /** What this PC's person is called here. */
  personName?: string;
}

interface Parts {
  services: CompanyJoiningNeeds;
  island: CompanyIsland;
  joinedCompany(companyName: string, personName?: string): void;
}

/** Where a joining waits that the next start finishes. */
export const joiningPlace = ['pairing', 'joining'] as const;

/** For the company's key is in it. */
export async function sealJoining(host: Services['host'], joining: Joining): Promise<string> {
  return Buffer.from(await host.encrypt(JSON.stringify(joining))).toString('base64');
}

/** What the person reads before their yes. */
export function shownOf(read: ReadAnswer): Omit<JoinOffer, 'take'> {
  const { company, person, owner, acceptedAt, users } = read;
  const joinsAs = receiverIn(read);
  const leader = joinsAs === 'furtherPc' ? person : (users.find(({ ref }) => ref === humanId)?.name ?? '');
  return { company: company.name, person, owner, acceptedAt, joinsAs, leader };
}

function receiverIn({ me, by, users }: ReadAnswer): Receiver {
  const { ref, role } = users.find(({ n }) => n === me.user) ?? {};
  if (ref === humanId) return 'ownPc';
  if (role === 'ceo') return 'partnersPc';
  return by === me.user ? 'furtherPc' : 'colleaguesPc';
}

/** Makes this PC one of a company's: as a whole, even if the runtime ends on the way. */
export class CompanyJoining {
  constructor(private readonly parts: Parts) {}

  offer(joining: Joining): JoinOffer {
    const read = this.#read(joining);
    return {
      ...shownOf(read),
      take: async () => {
        await this.#note(joining);
        await this.#join(read).catch((error) => {
          this.#forget();
          throw error;
        });
        // What fails from here on, as on a full disk, the next start makes good.
        await this.#settle(read, joining);
        this.#forget();
        return undefined;
      },
    };
  }

  /** Goes on where the last runtime was cut off. */
  async resume(): Promise<void> {
    const { kv, host, workStop } = this.parts.services;
    const noted = kv.get(...joiningPlace);
    if (typeof noted !== 'string') return;
    // The company has put it out since, or its person has left.
    if (workStop.isRemoved) return this.#forget();
    const { answer, from: told, personName } = asObject(tryParseJson(await host.decrypt(Buffer.from(noted, 'base64'))));
    const from = readDeviceInfo(told);
    if (!from) return;
    const joining = { answer, from, personName: asText(personName) || undefined };
    try {
      const read = this.#read(joining);
      await this.#join(read);
      await this.#settle(read, joining);
    } finally {
      this.#forget();
    }
  }

  #forget(): void {
    this.parts.services.kv.delete(...joiningPlace);
  }

  #read({ answer, from }: Joining): ReadAnswer {
    const { services, island } = this.parts;
    return readCompanyAnswer(answer, from, { key: island.selfKey, id: services.pcs.self()?.id });
  }

  async #note(joining: Joining): Promise<void> {
    const { kv, host, clock, log } = this.parts.services;
    await guardedAsync(log, 'joining not noted: it must not be cut off', async () => {
      kv.set(...joiningPlace, await sealJoining(host, joining), clock.now());
    });
  }

  async #join({ me, users, devices, company }: ReadAnswer): Promise<void> {
    const { services } = this.parts;
    const lists = {
      users: users.map((user) => ({ ...user, status: 'active' as const })),
      devices: devices.map(({ device }) => ({ ...device, commOnly: device.commOnly === true })),
    };
    // Before any agent of the company can work here.
    if (company.isSecure) takeSecureMode(services);
    services.workStop.joined();
    // What was set here so far is this person's, who may become a partner of the company's owner.
    services.kv.insert(...settingsDividedFor, humanId, services.clock.now());
    // Before the key: with it alone, this PC would answer for a company that it does not know.
    await services.numbers.join(lists, me);
  }

  async #settle({ me, row, devices, company, removed }: ReadAnswer, { from, personName }: Joining): Promise<void> {
    const { services, island, joinedCompany } = this.parts;
    const { pcs, log, devices: mesh, notifications } = services;
    keepOwnPast(services);
    if (isMembersPc(services.db)) closeToCompany(services);
    // The company's agents look after nothing that is a member's alone.
    if (!isMembersPc(services.db))
      guarded(log, "this PC's unused Manager came along", () => dropUnusedManager(services));
    // All that holds ids has just been told of new ones.
    await nextRound();
    this.#letBackIn(devices.map(({ device }) => device.key));
    const addressesOf = ({ device, addresses }: (typeof devices)[number]) =>
      device.key === from.pub ? [...from.addresses, ...addresses] : addresses;
    settleDeviceRows(
      services,
      devices.map((each) => ({ key: each.device.key, addresses: addressesOf(each) })),
    );
    const failure = 'company key not kept – a linked device hands it over again';
    await guardedAsync(log, failure, () => island.keys.take(company.key, true));
    island.signed.keepRow(row);
    for (const removal of island.signed.removalsIn(removed)) island.signed.keepRemoval(removal);
    island.changed();
    for (const { id } of pcs.linked()) mesh.linked(id, 'joiner');
    log.info('joined a company', { ...me, devices: devices.length });
    guarded(log, 'first run not finished', () => joinedCompany(company.name, personName));
    notifications.notify('this PC', {
      kind: 'important',
      title: `This device is now in ${company.name || 'the company'}`,
      body: `It joined through ${asText(from.name)}. Its devices are in Settings › Devices.`,
      route: '#/settings/devices',
    });
  }

  /** A company that was restored here has shut out its other PCs, as nobody could say who of them still belonged to it. */
  #letBackIn(keys: readonly string[]): void {
    const { numbers, pcs } = this.parts.services;
    for (const key of keys) {
      const device = numbers.deviceByKey(key);
      if (device?.removedAt === undefined || this.parts.island.signed.isRemoved(key)) continue;
      pcs.store.patch(device.ref, { status: 'offline', revokedAt: undefined });
    }
  }
}

/**
 * A PC's first start hires a Manager. When that PC joins a company before anybody had a word with it, the company would have
 * one Manager more for each PC. No other device has heard of it yet, so it goes without a trace.
 */
function dropUnusedManager({ db, bus, paths, agentCore }: Pick<Services, 'db' | 'bus' | 'paths' | 'agentCore'>): void {
  const found = db.get<{ id: string; space: string | null }>(untouched);
  // What the person has told it about themselves is in no chat.
  if (!found || agentCore.human(found.id)) return;
  const { id, space } = found;
  const chats = db.all<{ id: string }>('SELECT conversation_id AS id FROM members WHERE member_id = ?', [id]);
  db.tx(() => {
    const marking = suspendMarking(db);
    for (const chat of chats) db.run('DELETE FROM conversations WHERE id = ?', [chat.id]);
    db.run('DELETE FROM agents WHERE id = ?', [id]);
    db.run('DELETE FROM spaces WHERE id = ?', [space]);
    const user = db.get<{ n: number }>('DELETE FROM users WHERE ref = ? RETURNING n', [id])?.n;
    const gone: (string | null)[] = [id, space, ...chats.map((chat) => chat.id)];
    for (const table of ['sync_marks', 'sync_units']) {
      for (const key of gone) db.run(`DELETE FROM ${table} WHERE key = ?`, [key]);
      db.run(`DELETE FROM ${table} WHERE kind = 'users' AND key = ?`, [String(user)]);
    }
    marking.resume();
  });
  rmSync(agentFolderPath(paths.data, id), { recursive: true, force: true });
  bus.emit('agent.removed', { id });
  for (const chat of chats) bus.emit('conversation.removed', { id: chat.id });
}

/** What its person opened to agents on PCs of their own is not open to the company's. */
function closeToCompany({ settings }: Pick<Services, 'settings'>): void {
  if (settings.get().security?.otherPcs !== 'yes') return;
  const patch = { security: { otherPcs: 'ask' } } as const;
  withChangeAuthor({ kind: 'other', name: 'Joining the company' }, patch, () => settings.update(patch));
}
