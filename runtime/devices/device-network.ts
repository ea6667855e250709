import { OstrelError } from '../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../common/json.ts';
import type { Device } from '../../common/records/device.ts';
import type { PeerMode } from '../../common/settings/choices.ts';
import { secondMs } from '../../common/time/durations.ts';
import { guarded, guardedAsync } from '../../machine/log/log.ts';
import { bodyWithin } from '../net/outgoing/bytes-within.ts';
import type { Services } from '../services.ts';
import { admitDevice } from './company/admit-device.ts';
import { CompanyIsland } from './company/company-island.ts';
import { companyName } from './company/company-name.ts';
import { joinedCompany } from './company/joined-company.ts';
import { companySetUp } from './company-set-up.ts';
import { discoveryTargets } from './discovery/lan-discovery.ts';
import { FileReceiver } from './files/receive-file.ts';
import { addressPrint } from './listener/own-addresses.ts';
import { PeerListener } from './listener/peer-listener.ts';
import { PeerRouter } from './listener/peer-router.ts';
import { buildCompanyAnswer, type CompanyAnswer } from './pairing/company-answer.ts';
import { PairingService } from './pairing/pairing-service.ts';
import { welcomeMember } from './pairing/welcome-member.ts';
import { isLinkablePhone } from './phones/linkable-phone.ts';
import { type AttachPhone, PhoneHub } from './phones/phone-hub.ts';
import { PhoneLinks } from './phones/phone-links.ts';
import { phoneScope } from './phones/phone-scope.ts';
import { PwaService } from './pwa-service.ts';
import { serveToolCalls } from './tools/serve-tool-calls.ts';

const networkCheckMs = 15 * secondMs;
const maxAnswerBytes = 1024 * 1024;

/** Everything through which this PC meets other devices. */
export class DeviceNetwork {
  readonly island: CompanyIsland;
  readonly pairing: PairingService;
  readonly listener: PeerListener;
  readonly phones: PhoneLinks;
  readonly #phoneHub: PhoneHub;
  readonly #stops: (() => void)[] = [];

  constructor(
    private readonly services: Services,
    private readonly peerMode: () => PeerMode,
    attachPhone: AttachPhone,
  ) {
    const { settings, outside, pcs } = services;
    const { env } = outside;
    serveToolCalls(services);
    new FileReceiver(services);
    this.island = new CompanyIsland(services, (deviceId) => new PwaService(services).revoke(deviceId));
    this.pairing = new PairingService({
      services,
      island: this.island,
      mayBeFound: () => this.#mayBeFound(),
      post: (address, message, options) => postPairing(address, message, options),
      discoveryTargets: discoveryTargets(env),
      meeting: () => Promise.reject(new OstrelError('unavailable', 'Meeting server off (devices.relay)')),
      createPerson: (person) => {
        const { id, name, title } = services.people.save({ ...person });
        guarded(services.log, 'a new member was not welcomed', () => welcomeMember(services, { id, name, title }));
        return id;
      },
      companyName: () => companyName(services),
      joinedCompany: (company, person) => joinedCompany(services, company, person),
      holdListener: () => this.listener.hold(),
      peerPort: () => this.listener.port,
    });
    this.#phoneHub = new PhoneHub({
      services,
      attach: attachPhone,
      scopeOf: (deviceId) => phoneScope(services, deviceId),
      onChange: (deviceId, online) => this.#phoneSeen(deviceId, online),
    });
    this.phones = new PhoneLinks({
      services,
      hub: this.#phoneHub,
      admit: (rows, publicKey, deviceId) =>
        admitDevice(services, rows, { publicKey, deviceId, kind: 'phone' }, (key) => this.island.isRemoved(key)),
      enrol: (deviceId) => this.#enrolment(deviceId),
    });
    this.listener = new PeerListener({
      services,
      router: new PeerRouter({ services, pairing: this.pairing, phones: this.phones }),
      config: () => ({ mode: peerMode(), port: settings.get().devices.peerPort }),
      isNeeded: () => pcs.linked().length > 0 || this.#linkablePhones().length > 0 || this.pairing.findable(),
      onlyLoopback: Boolean(env.OSTREL_TEST_DATA) && env.OSTREL_TEST_LAN !== '1',
    });
  }

  /** Once the pages' own server listens. */
  async start(): Promise<void> {
    const { devices: mesh, log, bus } = this.services;
    const prune = () => this.phones.prune();
    this.#stops.push(
      this.listener.onChange(({ addresses }) => {
        mesh.updateSelf({ addresses });
        this.pairing.refresh();
      }),
      watchNetwork(() => {
        log.info('network addresses changed');
        mesh.start();
        void this.listener.update(true).then(() => this.listener.announce());
      }),
      // A phone's rights may end in any of these.
      bus.on('device.upserted', prune),
      bus.on('numbers.changed', prune),
      bus.on('person.upserted', prune),
      bus.on('person.removed', prune),
    );
    mesh.hooks.phones = this.#phoneHub;
    for (const { id, status } of this.#linkablePhones()) if (status === 'online') this.#phoneSeen(id, false);
    mesh.updateSelf({ caps: { version: this.services.host.app.version } });
    await guardedAsync(log, 'company island not started', () => this.island.start());
    this.pairing.refresh();
    await this.listener.start();
    mesh.start();
  }

  async stop(): Promise<void> {
    for (const stop of this.#stops) stop();
    this.phones.close();
    this.#phoneHub.close();
    this.services.devices.hooks.phones = undefined;
    this.pairing.stop();
    this.island.stop();
    await this.listener.close();
  }

  #linkablePhones(): Device[] {
    return this.services.pcs.store.list({ kinds: ['phone'] }).filter(isLinkablePhone);
  }

  #phoneSeen(deviceId: string, online: boolean): void {
    const { pcs, clock, devices: mesh } = this.services;
    const phone = pcs.store.seen(deviceId, online ? 'online' : 'offline', clock.now());
    if (phone && phone.revokedAt === undefined) mesh.emit(deviceId);
  }

  #enrolment(deviceId: string): CompanyAnswer {
    const { pcs } = this.services;
    const { publicKey } = pcs.store.get(deviceId) ?? {};
    if (!publicKey) throw new OstrelError('not_found', 'This phone is not in the devices list here.');
    return buildCompanyAnswer(this.services, this.island, { publicKey, companyName: companyName(this.services) });
  }

  #mayBeFound(): boolean {
    const { findable } = this.services.settings.get().devices;
    return findable !== false && this.peerMode() !== 'off' && companySetUp(this.services);
  }
}

/** Nothing on the way may send the request elsewhere. */
async function postPairing(
  address: string,
  message: JsonObject,
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal },
): Promise<JsonObject> {
  const timeout = AbortSignal.timeout(timeoutMs);
  const response = await fetch(new URL('/peer/pair', address), {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(message),
    redirect: 'error',
    signal: signal ? AbortSignal.any([signal, timeout]) : timeout,
  });
  const body = await bodyWithin(response, maxAnswerBytes);
  const answer: unknown = body && JSON.parse(body.toString());
  if (!isPlainObject(answer)) throw new OstrelError('unavailable', `No pairing answer from ${address}.`);
  return answer;
}

function watchNetwork(onChange: () => void): () => void {
  let print = addressPrint();
  const timer = setInterval(() => {
    const now = addressPrint();
    if (now === print) return;
    print = now;
    onChange();
  }, networkCheckMs).unref();
  return () => clearInterval(timer);
}
