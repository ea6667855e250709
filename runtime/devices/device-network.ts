import { attempt } from '../../common/attempt.ts';
import type { EachField } from '../../common/columns.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, isPlainObject, type JsonObject } from '../../common/json.ts';
import type { DeviceCaps } from '../../common/records/device-caps.ts';
import type { PeerMode } from '../../common/settings/choices.ts';
import { hourMs, minuteMs, secondMs } from '../../common/time/durations.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import { bodyWithin } from '../net/outgoing/bytes-within.ts';
import { hasBrowser } from '../outside/browser-program.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';
import { askWhetherBack } from './company/ask-whether-back.ts';
import { CompanyIsland } from './company/company-island.ts';
import { companyName } from './company/company-name.ts';
import { followNames } from './company/former-names.ts';
import { joinedCompany } from './company/joined-company.ts';
import { createNewcomer } from './company/list-newcomer.ts';
import { followOpenedWays } from './company/opened-ways.ts';
import { companySetUp } from './company-set-up.ts';
import { discoveryTargets } from './discovery/lan-discovery.ts';
import { MovedPcs } from './discovery/moved-pcs.ts';
import { cutLostSockets } from './keep-alive.ts';
import { addressPrint } from './listener/own-addresses.ts';
import { PeerListener } from './listener/peer-listener.ts';
import { PeerRouter } from './listener/peer-router.ts';
import { PairingService } from './pairing/pairing-service.ts';
import type { AttachPhone } from './phones/phone-hub.ts';
import { Phones } from './phones/phones.ts';
import { clearReadNotices } from './push/clear-read-notices.ts';
import { forwardNotices } from './push/forward-notices.ts';
import { tellOtherPcs } from './push/notices-on-pcs.ts';
import { RelayManager } from './relay/relay-manager.ts';
import { relayScheme } from './relay/relay-manager-requests.ts';
import { PortMapKeeper } from './router/port-map-keeper.ts';
import { PortMapper } from './router/port-mapper.ts';
import { connectTool } from './tools/connect-tool.ts';
import { PcWaker } from './waking/pc-waker.ts';
import { WakeFile } from './waking/wake-file.ts';
import { wakeKeyOf } from './waking/wake-key.ts';

const networkCheckMs = 15 * secondMs;
/** Longer than a link or page may be silent before it is cut. */
const silentMs = 2 * minuteMs;
const maxAnswerBytes = 1024 * 1024;

/** Everything through which this PC meets other devices. */
export class DeviceNetwork {
  readonly island: CompanyIsland;
  readonly pairing: PairingService;
  readonly listener: PeerListener;
  readonly phones: Phones;
  readonly meeting: RelayManager;
  readonly wakeFile: WakeFile;
  readonly #portMap?: PortMapKeeper;
  readonly #moved: MovedPcs;
  readonly #ended = new AbortController();
  readonly #stops: (() => void)[] = [];

  constructor(
    private readonly services: Services,
    private readonly peerMode: () => PeerMode,
    attachPhone: AttachPhone,
  ) {
    const { settings, outside, pcs } = services;
    const { env } = outside;
    this.#stops.push(forwardNotices(services), tellOtherPcs(services), clearReadNotices(services));
    this.island = new CompanyIsland(services, (deviceId) => services.pwa.revoke(deviceId));
    this.pairing = new PairingService({
      services,
      island: this.island,
      mayBeFound: () => this.#mayBeFound(),
      post: (address, message, options) =>
        address.startsWith(relayScheme)
          ? this.meeting.post(address, message, options)
          : postPairing(address, message, options),
      discoveryTargets: discoveryTargets(env),
      meeting: (code, signal) => this.meeting.find(code, signal),
      createPerson: (person) => createNewcomer(services, person),
      // A member's PC answers for the company too, and knows its own person's name for theirs alone.
      companyName: () => (services.pcs.hasEmployer() ? '' : companyName(services)),
      joinedCompany: (company, person) => joinedCompany(services, company, person),
      holdListener: () => this.listener.hold(),
      peerPort: () => this.listener.port,
    });
    this.phones = new Phones(services, this.island, attachPhone);
    this.wakeFile = new WakeFile(services);
    this.#moved = new MovedPcs(services, discoveryTargets(env));
    services.devices.hooks.missed = () => void this.#moved.look();
    services.devices.hooks.near = (device) => this.#moved.addresses(device);
    services.devices.hooks.waker = new PcWaker(services, () => this.meeting.connectedClient());
    services.tools.register(connectTool(this.pairing.joiner));
    // No test asks the router of the network it runs in.
    if (!env.OSTREL_TEST_DATA) {
      this.#portMap = new PortMapKeeper(new PortMapper(services.log), (url) => {
        services.log.info('peer port mapping', { mapped: url !== undefined });
        this.listener.announce();
      });
    }
    this.listener = new PeerListener({
      services,
      portMap: this.#portMap,
      router: new PeerRouter({ services, pairing: this.pairing, phones: this.phones.links }),
      config: () => ({ mode: peerMode(), port: settings.get().devices.peerPort }),
      opened: () => services.devices.start(),
      isNeeded: () => pcs.store.hasOtherPc() || this.phones.known().length > 0 || this.#mayBeFound(),
      loopback: env.OSTREL_TEST_DATA && env.OSTREL_TEST_LAN !== '1' ? () => ['127.0.0.1'] : undefined,
    });
    const { island, pairing, listener } = this;
    this.meeting = new RelayManager({
      services,
      island,
      pairing,
      phones: this.phones.links,
      port: () => listener.port,
    });
  }

  /** Once the pages' own server listens. */
  async start(): Promise<void> {
    const { devices: mesh, computer, host, log, bus, workStop } = this.services;
    const tellStop = () => mesh.updateSelf({ caps: { workStopped: workStop.stopped || undefined } });
    const tellZone = () => {
      const zone = personZone(this.services);
      if (zone !== this.services.pcs.self()?.caps.zone) mesh.updateSelf({ caps: { zone } });
    };
    const reconnect = () => {
      this.#moved.begin();
      mesh.start();
      void this.listener.update(true).then(() => this.listener.announce());
    };
    this.#stops.push(
      this.listener.onChange(({ addresses }) => {
        mesh.updateSelf({ addresses });
        this.pairing.refresh();
        this.meeting.update();
      }),
      watchNetwork(() => {
        log.info('network addresses changed', { cut: cutLostSockets() });
        this.meeting.client.networkChanged();
        this.#portMap?.renew();
        reconnect();
      }),
      host.onPower((event) => {
        if (event === 'resume' || event === 'unlock') reconnect();
      }),
      noteWhoIsThere(this.services),
      bus.on('settings.updated', tellZone),
      bus.on('work.state', ({ stopped }) => {
        if (stopped !== (this.services.pcs.self()?.caps.workStopped === true)) tellStop();
      }),
    );
    this.#stops.push(followOpenedWays(this.services), followNames(this.services));
    tellStop();
    this.phones.start();
    // The others are told as they change.
    const caps: EachField<Omit<DeviceCaps, 'workStopped' | 'appPhones' | 'adbPhones'>> = {
      version: host.app.version,
      os: computer.platform,
      browser: hasBrowser(this.services),
      computerUse: computer.canControl(),
      zone: personZone(this.services),
      wakeKey: wakeKeyOf(this.services).pub,
    };
    mesh.updateSelf({ caps });
    // It may wait for a keychain, and with it for the person.
    void guardedAsync(log, 'company island not started', () => this.island.start());
    this.meeting.start();
    void guardedAsync(log, 'joining a company not finished', () => this.pairing.start());
    this.wakeFile.start();
    await this.listener.start();
    mesh.start();
  }

  /** All that is left of it on a CEO's PC that was removed. */
  awaitReturn(): void {
    const { log } = this.services;
    const ask = () => askWhetherBack(this.services, this.island, this.#ended.signal);
    void guardedAsync(log, 'a removed PC does not hear whether it is back', ask);
  }

  /** Also what `awaitReturn` has begun. */
  async close(): Promise<void> {
    this.#ended.abort();
    await this.stop();
  }

  async stop(): Promise<void> {
    for (const stop of this.#stops) stop();
    this.phones.stop();
    this.meeting.stop();
    this.wakeFile.stop();
    this.pairing.stop();
    this.island.stop();
    await this.listener.close();
  }

  #mayBeFound(): boolean {
    const { findable } = this.services.settings.get().devices;
    const mayBring = !this.services.workStop.isRemoved && this.peerMode() !== 'off';
    return findable !== false && mayBring && companySetUp(this.services);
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
  const retryAfterMs = Number(response.headers.get('retry-after')) * secondMs;
  return retryAfterMs > 0 ? { ...answer, error: { ...asObject(answer.error), retryAfterMs } } : answer;
}

/** A process that is out of file descriptors is told no addresses: it then waits for its next look. */
export function watchNetwork(onChange: () => void, read: () => string = addressPrint): () => void {
  let print = attempt(read);
  const timer = setInterval(() => {
    const now = attempt(read);
    if (now === undefined || now === print) return;
    print = now;
    attempt(onChange);
  }, networkCheckMs).unref();
  return () => clearInterval(timer);
}

/** Should this runtime be killed, it sees none of them go. */
function noteWhoIsThere({ scheduler, clock, pcs }: Pick<Services, 'scheduler' | 'clock' | 'pcs'>): () => void {
  let notedAt = clock.now();
  return scheduler.every(hourMs, notedAt, () => {
    const now = clock.now();
    // What went while this PC slept is not cut yet.
    if (Math.abs(now - notedAt) < 2 * hourMs) pcs.store.noteThere(now - silentMs);
    notedAt = now;
  });
}
