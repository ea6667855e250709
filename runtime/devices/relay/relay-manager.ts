import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { dropUndefined } from '../../../common/columns.ts';
import type { RelayState } from '../../../common/devices/relay-state.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Device, DeviceKind } from '../../../common/records/device.ts';
import { settingPatterns } from '../../../common/settings/patterns.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { DirectPath } from '../direct/direct-path.ts';
import type { DiscoveryHello } from '../discovery/lan-discovery.ts';
import { mayLink } from '../mesh/may-link.ts';
import type { PairingService } from '../pairing/pairing-service.ts';
import { relayAddress } from '../relay-address.ts';
import type { Pin } from './present-devices.ts';
import { RelayClient } from './relay-client.ts';
import { RelayRequests } from './relay-manager-requests.ts';
import { IncomingTunnels } from './relay-manager-tunnels.ts';
import type { PhoneDoor, Tunnel } from './relay-ways.ts';

/** The build puts the meeting server beside the runtime's own script. */
const meetFile = fileURLToPath(new URL('meet.js', import.meta.url));
const hasMeetingServer = existsSync(meetFile);
const maxPins = 64;
const leavingMs = 2 * secondMs;
const settleMs = 200;

interface Parts {
  services: Services;
  island: Pick<CompanyIsland, 'relay' | 'isRemoved' | 'onChange'>;
  pairing: Pick<PairingService, 'findable' | 'wellKnown' | 'handle'>;
  phones: PhoneDoor;
  /** Where this PC listens to other devices. */
  port(): number | undefined;
}

type KeyedDevice = Device & { publicKey: string };

/** This PC at the meeting server: who may see it there, and where each way leads that opens there. */
export class RelayManager {
  readonly client: RelayClient;
  readonly #direct: DirectPath;
  readonly #requests: RelayRequests;
  readonly #stops: (() => void)[] = [];
  /** Callers that wait for a connection. */
  readonly #waiting = new Set<() => void>();
  /** By fingerprint. One that lost its place stays for a moment: its last messages may still be on the way. */
  readonly #phones = new Map<string, { device: KeyedDevice; leaves?: NodeJS.Timeout }>();
  #published = '';
  #pause?: NodeJS.Timeout;
  #isBehind = false;

  constructor(private readonly parts: Parts) {
    const { services, pairing, phones } = parts;
    const { identity, log, clock } = services;
    const tunnel = (fingerprint: string) => this.#tunnel(fingerprint);
    const { devices: mesh, pcs } = services;
    this.#direct = new DirectPath({
      clock,
      log,
      tunnel,
      stun: () => this.#stun(),
      isLinked: (fingerprint) => mayLink(pcs.store.byFingerprint(fingerprint), mesh.hooks.company),
    });
    const tunnels = new IncomingTunnels({ services, phones, direct: this.#direct });
    this.client = new RelayClient({
      identity,
      log,
      clock,
      events: {
        changed: () => this.#changed(),
        presence: (fingerprint, isOnline) => this.#presence(fingerprint, isOnline),
        incoming: (opened) => tunnels.take(opened),
        pair: (from, request, source) => this.#requests.answer(from, request, source),
      },
    });
    this.#requests = new RelayRequests({ client: this.client, pairing });
  }

  start(): void {
    const { services, island, phones } = this.parts;
    const { bus, host, devices: mesh } = services;
    mesh.hooks.meeting = {
      state: () => this.state(),
      addresses: ({ fingerprint }) => this.client.addresses(fingerprint),
      direct: ({ fingerprint }) => this.#direct.dial(fingerprint),
      tunnel: ({ fingerprint }) => this.#tunnel(fingerprint),
    };
    this.#stops.push(
      island.onChange(() => this.update()),
      bus.on('device.upserted', () => this.#followDevices()),
      bus.on('settings.updated', () => this.#configure()),
      host.onPower((event) => {
        if (event === 'resume' || event === 'unlock' || event === 'online') this.client.nudge();
      }),
      phones.onChange(() => this.#changed()),
    );
    this.#configure();
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
    clearTimeout(this.#pause);
    for (const { leaves } of this.#phones.values()) clearTimeout(leaves);
    this.parts.services.devices.hooks.meeting = undefined;
    this.client.stop();
  }

  /** Tells the server who may see this PC, and where it listens. */
  update(): void {
    const { services, island, pairing, port } = this.parts;
    // The PCs of a company see each other there also unnamed, a phone only by its name.
    const pins = [...this.#phonePins(), ...this.#pcs()].slice(0, maxPins);
    const company = guarded(services.log, 'company not shown at the meeting server', () => island.relay());
    this.client.setPeers(pins.map(pinOf), pairing.findable(), port(), company);
    this.#changed();
  }

  /** At once, and then at most every moment: at the start, all devices are dialled. */
  #followDevices(): void {
    if (this.#pause) {
      this.#isBehind = true;
      return;
    }
    this.#isBehind = false;
    this.#pause = setTimeout(() => {
      this.#pause = undefined;
      if (this.#isBehind) this.#followDevices();
    }, settleMs).unref();
    this.update();
  }

  state(): RelayState {
    const { status, url, error, held, online, tunnels } = this.client.state();
    const pcs = this.#pcs();
    const relayed = pcs.filter(({ fingerprint }) => tunnels.includes(fingerprint)).map(({ id }) => id);
    return dropUndefined({
      status,
      url,
      error: status === 'connected' ? undefined : error,
      held,
      peersOnline: pcs.filter(({ fingerprint }) => online.includes(fingerprint)).length,
      relayed,
      phones: this.#phoneTraffic(),
      meet: hasMeetingServer ? { program: this.parts.services.host.app.executable, file: meetFile } : undefined,
    });
  }

  connectedClient(): RelayClient | undefined {
    return this.client.state().status === 'connected' ? this.client : undefined;
  }

  /** The devices that answer for a Company ID or a My ID. */
  async find(code: string, signal?: AbortSignal): Promise<DiscoveryHello[]> {
    if (this.#stops.length === 0) this.#onlyAsk();
    if (!(await this.#connected(signal))) {
      const isOff = this.client.state().status === 'off';
      throwUnavailable(isOff ? 'Meeting server off (devices.relay)' : 'Meeting server not reachable');
    }
    return this.#requests.find(code, signal);
  }

  /** Sends a pairing request to a device that was found. */
  post(address: string, body: JsonObject, options: { timeoutMs: number; signal?: AbortSignal }): Promise<JsonObject> {
    return this.#requests.post(address, body, options);
  }

  /** A PC that was removed takes no place at the server, and may still look for its company there. */
  #onlyAsk(): void {
    this.client.setPeers([], false);
    this.client.configure(relayAddress(this.parts.services));
  }

  #configure(): void {
    this.client.configure(relayAddress(this.parts.services));
    this.update();
  }

  #stun(): string[] | undefined {
    const { settings, outside } = this.parts.services;
    const { rtc, stun } = settings.get().devices;
    if (rtc === false) return undefined;
    return (stun ?? [outside.addresses.stunServer]).filter((address) => settingPatterns.stun.test(address));
  }

  #tunnel(fingerprint: string): Promise<Tunnel> | undefined {
    return this.client.isOnline(fingerprint) ? this.client.open(fingerprint) : undefined;
  }

  /** Of two PCs that know each other one dials, as it does after a link was lost. */
  #presence(fingerprint: string, isOnline: boolean): void {
    const { pcs, devices: mesh, log, identity } = this.parts.services;
    const device = pcs.store.byFingerprint(fingerprint);
    if (device?.kind === 'phone') log.info('phone at the meeting server', { deviceId: device.id, online: isOnline });
    if (device?.kind !== 'pc' || !isOnline || mesh.isOnline(device.id)) return;
    if (identity.deviceId < device.id || device.lastSeenAt === undefined) mesh.connect(device.id).catch(() => {});
  }

  #pcs(): KeyedDevice[] {
    return this.#keyed('pc').filter(({ publicKey }) => !this.parts.island.isRemoved(publicKey));
  }

  #phonePins(): KeyedDevice[] {
    const current = new Map(this.#keyed('phone').map((device) => [device.fingerprint, device]));
    for (const [fingerprint, entry] of this.#phones) {
      if (current.has(fingerprint)) continue;
      entry.leaves ??= setTimeout(() => {
        this.#phones.delete(fingerprint);
        this.parts.phones.prune();
        this.update();
      }, leavingMs).unref();
    }
    for (const [fingerprint, device] of current) {
      clearTimeout(this.#phones.get(fingerprint)?.leaves);
      this.#phones.set(fingerprint, { device });
    }
    return Array.from(this.#phones.values(), ({ device }) => device);
  }

  #keyed(kind: DeviceKind): KeyedDevice[] {
    const isKeyed = (device: Device): device is KeyedDevice =>
      Boolean(device.publicKey) && !device.self && device.status !== 'revoked';
    return this.parts.services.pcs.store.list({ kinds: [kind], whose: 'everybody' }).filter(isKeyed);
  }

  #phoneTraffic(): RelayState['phones'] {
    const names = new Map(this.#keyed('phone').map(({ id, name }) => [id, name]));
    const traffic = this.parts.phones.traffic().flatMap((entry) => {
      const name = names.get(entry.deviceId);
      return name === undefined ? [] : { ...entry, name };
    });
    return traffic.length > 0 ? traffic : undefined;
  }

  /** Waits for the connection while there may still be one. */
  async #connected(signal?: AbortSignal): Promise<boolean> {
    this.client.nudge();
    for (;;) {
      const { status } = this.client.state();
      if (status === 'connected') return true;
      if (status === 'off' || signal?.aborted) return false;
      await new Promise<void>((resolve) => {
        this.#waiting.add(resolve);
        signal?.addEventListener('abort', () => resolve(), { once: true });
      });
    }
  }

  #changed(): void {
    for (const wake of this.#waiting) wake();
    this.#waiting.clear();
    const { bus, log } = this.parts.services;
    guarded(log, 'meeting server state not sent', () => {
      const state = this.state();
      const text = JSON.stringify(state);
      if (text === this.#published) return;
      this.#published = text;
      bus.emit('relay.updated', state);
    });
  }
}

function pinOf({ fingerprint, publicKey }: KeyedDevice): Pin {
  return { fingerprint, publicKey };
}
