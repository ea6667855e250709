import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { asText } from '../../../common/json.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { replaceSelf } from '../../numbers/replace-self.ts';
import type { Services } from '../../services.ts';
import { prepareToBeginAnew } from '../../storage/data-file/begin-anew.ts';
import { signData } from '../../storage/devices/keys.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { awaitCompanysPart, isMembersPc } from '../../sync/members/companys-part.ts';
import { holdsOwnThings } from '../../sync/members/own-things.ts';
import { markSharedChanges } from '../../sync/records/mark-shared-changes.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { ceoDevice } from '../company/company-rights.ts';
import { settleDeviceRows } from '../company/relations.ts';
import { SignedRows } from '../company/signed-rows.ts';
import { keepNextIdentity } from '../device-identity.ts';
import { type DeviceKey, newSealedKey } from '../sealed-key.ts';
import type { Exchange } from './ask-target.ts';
import { type Joining, type JoinOffer, joiningPlace, sealJoining, shownOf } from './company-joining.ts';
import type { Asker } from './pairing-joiner.ts';
import { type ReadAnswer, readCompanyAnswer } from './read-company-answer.ts';
import { takeSecureMode } from './take-secure-mode.ts';

const otherCompany =
  'This PC was removed from another company, whose records it holds. To join this one, add a company in the menu at your picture.';
const inCompany =
  'This PC is in a company already. My ID of somebody else there makes it theirs. To join another company, add one in the menu at your picture.';
const otherPlace =
  'This PC was here before with another place in the company, and what it holds would become somebody else’s. Let it in as the same person’s and with what they were, or add a company in the menu at your picture.';

/** What holds for this PC, whosever it is. */
const ofThePc = [
  ['device', 'identity'],
  ['settings.security', 'applied'],
  ['security', 'last'],
  ['security', 'changes'],
] as const;

/**
 * Brings a PC that was removed back into its company, in place. Its old key is closed for good, so it asks as a new device.
 * All it holds keeps its ids and versions: to the others it is a PC that was off for long. A member's PC that holds nothing of
 * theirs may also become somebody else's, removed or not: then it begins anew.
 */
export class CompanyReturn {
  #key?: DeviceKey;

  constructor(
    private readonly parts: {
      services: Pick<
        Services,
        | 'clock'
        | 'log'
        | 'paths'
        | 'host'
        | 'db'
        | 'kv'
        | 'settings'
        | 'numbers'
        | 'pcs'
        | 'notifications'
        | 'accounts'
        | 'devices'
        | 'workStop'
      >;
      island: CompanyIsland;
    },
  ) {}

  /** A new one for each request: whoever accepted an earlier one may have closed that again. */
  async asker(): Promise<Asker> {
    const { host, clock, devices } = this.parts.services;
    const key = await newSealedKey(host, newId('dev', clock.now()), true);
    this.#key = key;
    const { role: _, ...info } = devices.selfInfo();
    return {
      self: { ...info, id: key.deviceId, pub: toBase64Url(key.publicKey), kind: 'pc' },
      sign: (data) => signData(key.privateKey, data),
    };
  }

  /** Only the company whose records lie here, by its key, or by a PC of it that was known before. */
  check({ companyKey, info, meaning }: Pick<Exchange, 'companyKey' | 'info' | 'meaning'>): void {
    const { services, island } = this.parts;
    const isAnothers = meaning.kind === 'personal' && meaning.user !== services.numbers.self()?.user;
    const isKnown = island.keys.storedPub === companyKey || services.numbers.deviceByKey(info.pub) !== undefined;
    if (!services.workStop.isRemoved && !(isKnown && isAnothers)) throw new OstrelError('conflict', inCompany);
    if (!isKnown) throw new OstrelError('conflict', otherCompany);
  }

  offer(joining: Joining): JoinOffer {
    const { answer, from } = joining;
    const key = this.#key;
    if (!key) throw new OstrelError('conflict', 'This request has ended. Enter the code again.');
    const read = readCompanyAnswer(answer, from, { key: toBase64Url(key.publicKey), id: key.deviceId });
    const { db, numbers, workStop } = this.parts.services;
    const keptCompany = !isMembersPc(db);
    const keepsCompany = read.users.find(({ n }) => n === read.me.user)?.role === 'ceo';
    // The company's own records and a member's things lie differently: neither may become the other.
    if (keptCompany !== keepsCompany || !workStop.isRemoved) {
      this.#refuseToBeginAnew();
      return { ...shownOf(read), take: () => this.#beginAnew(joining, key) };
    }
    // Of those that this PC knows, only a leader's lets in what holds all of the company.
    if (keptCompany && numbers.deviceByKey(from.pub) && !ceoDevice(numbers, from.pub))
      throw new OstrelError('forbidden', 'Only a device of a CEO lets this PC in again.');
    return { ...shownOf(read), take: () => this.#take(read, key, from) };
  }

  #refuseToBeginAnew(): void {
    const { services } = this.parts;
    if (!isMembersPc(services.db) || holdsOwnThings(services)) throw new OstrelError('conflict', otherPlace);
  }

  /** The next start finds an empty company here, which joins as every new PC's does. */
  async #beginAnew(joining: Joining, identity: DeviceKey): Promise<string | undefined> {
    const { kv, host, clock, log, paths, pcs, devices, workStop } = this.parts.services;
    const noted = await sealJoining(host, joining);
    this.#refuseToBeginAnew();
    prepareToBeginAnew(paths, {
      version: host.app.version,
      now: () => clock.now(),
      log,
      markChanges: markSharedChanges,
      fill(db) {
        const next = new KvStore(db);
        for (const [ns, key] of ofThePc) if (kv.has(ns, key)) next.set(ns, key, kv.get(ns, key), clock.now());
        keepNextIdentity(next, identity, clock.now());
        next.set(...joiningPlace, noted, clock.now());
      },
    });
    log.info('this PC begins anew, as the device of somebody else');
    const told = workStop.isRemoved ? [] : pcs.ofCompany().filter(({ id }) => devices.isOnline(id));
    await Promise.allSettled(told.map(({ id }) => devices.call(id, 'device.bye', { reason: 'left', moved: true })));
    return restartToFinish(host);
  }

  async #take({ me, row, users, devices, company, removed }: ReadAnswer, key: DeviceKey, from: Joining['from']) {
    const { services, island } = this.parts;
    const { db, kv, numbers, clock, log, host, notifications, workStop } = services;
    const publicKey = toBase64Url(key.publicKey);
    if (company.isSecure) takeSecureMode(services);
    // Whoever came while it was out. This PC's own place follows with its new key.
    const others = devices.filter(({ device }) => device.key !== publicKey);
    await numbers.follow({
      users: users.map((user) => ({ ...user, status: 'active' as const })),
      devices: others.map(({ device }) => ({ ...device, commOnly: device.commOnly === true })),
    });
    await guardedAsync(log, 'company key not kept – a linked device hands it over again', () =>
      island.keys.take(company.key, true),
    );
    const [now, former] = [clock.now(), isMembersPc(db) ? numbers.self()?.user : undefined];
    const wasDevice = numbers.self()?.device;
    db.tx(() => {
      replaceSelf(
        db,
        { id: key.deviceId, publicKey, fingerprint: sha256Hex(key.publicKey) },
        { ...row.device, ...me },
        now,
      );
      // Of those that this PC had let in as the device that it was, the company has named each that went with it.
      const letIn = numbers.devices().filter(({ addedBy }) => addedBy !== undefined && addedBy === wasDevice);
      numbers.setAddedBy(
        letIn.map(({ n }) => n),
        numbers.self()?.device,
      );
      if (former !== undefined) awaitCompanysPart(db, former, now);
      keepNextIdentity(kv, key, now);
      const signed = new SignedRows(services, publicKey);
      signed.keepRow(row);
      for (const removal of signed.removalsIn(removed)) signed.keepRemoval(removal);
      settleDeviceRows(
        services,
        others.map(({ device, addresses }) => ({
          key: device.key,
          addresses: device.key === from.pub ? [...from.addresses, ...addresses] : addresses,
        })),
      );
      workStop.forgetRemoval();
    });
    log.info('back in the company as a new device', { ...me });
    const name = company.name || 'the company';
    notifications.notify('this PC', {
      kind: 'important',
      title: `This PC is in ${name} again`,
      body: `It came back through ${asText(from.name)}, with all that it held.`,
      route: '#/settings/devices',
    });
    // All that works for the company begins with the runtime, and under the new key.
    return restartToFinish(host);
  }
}

async function restartToFinish(host: Services['host']): Promise<string | undefined> {
  if (!host.restart) return 'Restart Tamsel on this PC to finish';
  await host.restart();
  return undefined;
}
