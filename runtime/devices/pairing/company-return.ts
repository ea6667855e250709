import { OstrelError } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { asText } from '../../../common/json.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { replaceSelf } from '../../numbers/replace-self.ts';
import type { Services } from '../../services.ts';
import { signData } from '../../storage/devices/keys.ts';
import { awaitCompanysPart, isMembersPc } from '../../sync/members/companys-part.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { ceoDevice } from '../company/company-rights.ts';
import { settleDeviceRows } from '../company/relations.ts';
import { SignedRows } from '../company/signed-rows.ts';
import { keepNextIdentity } from '../device-identity.ts';
import { type DeviceKey, newSealedKey } from '../sealed-key.ts';
import type { Exchange } from './ask-target.ts';
import type { Joining, JoinOffer } from './company-joining.ts';
import type { Asker } from './pairing-joiner.ts';
import { type ReadAnswer, readCompanyAnswer } from './read-company-answer.ts';
import { takeSecureMode } from './take-secure-mode.ts';

const otherCompany =
  'This PC was removed from another company, whose records it holds. To join this one, add a company in the menu at your picture.';
const otherPlace =
  'This PC was here before with another place in the company, and what it holds would become somebody else’s. Let it in as the same person’s, or add a company in the menu at your picture.';

/**
 * Brings a PC that was removed back into its company, in place. Its old key is closed for good, so it asks as a new device.
 * All it holds keeps its ids and versions: to the others it is a PC that was off for long.
 */
export class CompanyReturn {
  #key?: DeviceKey;

  constructor(private readonly parts: { services: Services; island: CompanyIsland }) {}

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
  check({ companyKey, info }: Pick<Exchange, 'companyKey' | 'info'>): void {
    const { services, island } = this.parts;
    const isKnown = island.keys.storedPub === companyKey || services.numbers.deviceByKey(info.pub) !== undefined;
    if (!isKnown) throw new OstrelError('conflict', otherCompany);
  }

  offer({ answer, from }: Joining): JoinOffer {
    const key = this.#key;
    if (!key) throw new OstrelError('conflict', 'This request has ended. Enter the code again.');
    const read = readCompanyAnswer(answer, from, { key: toBase64Url(key.publicKey), id: key.deviceId });
    this.#checkPlace(read, from.pub);
    return { company: read.company.name, person: read.person, take: () => this.#take(read, key, from) };
  }

  /** The company's own records and a member's things lie differently: neither may become the other. */
  #checkPlace({ me, users }: ReadAnswer, by: string): void {
    const { db, numbers } = this.parts.services;
    const keptCompany = !isMembersPc(db);
    const keepsCompany = users.find(({ n }) => n === me.user)?.role === 'ceo';
    if (keptCompany !== keepsCompany) throw new OstrelError('conflict', otherPlace);
    // Of those that this PC knows, only a leader's lets in what holds all of the company.
    if (keptCompany && numbers.deviceByKey(by) && !ceoDevice(numbers, by))
      throw new OstrelError('forbidden', 'Only a device of a CEO lets this PC in again.');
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
    db.tx(() => {
      replaceSelf(
        db,
        { id: key.deviceId, publicKey, fingerprint: sha256Hex(key.publicKey) },
        { ...row.device, ...me },
        now,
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
    notifications.notify({
      kind: 'important',
      title: `This PC is in ${name} again`,
      body: `It came back through ${asText(from.name)}, with all that it held.`,
      route: '#/settings/devices',
    });
    // All that works for the company begins with the runtime, and under the new key.
    if (!host.restart) return 'Restart Tamsel on this PC to finish';
    await host.restart();
    return undefined;
  }
}
