import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { type DeviceKind, deviceKinds } from '../../../common/records/device.ts';
import type { IncomingRequest, RelayedRequest, StrayRequest } from '../../../common/records/pairing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { timerDelay } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { mayBring } from '../../visibility/bring-limit.ts';
import { cleanDeviceName } from '../mesh/device-info.ts';
import { shownToAll } from './ask-limit.ts';

const maxStrays = 3;
const maxLifeMs = 6 * minuteMs;
const sendMs = 10_000;
const decideMs = 15_000;

interface RelayParts {
  services: Pick<Services, 'devices' | 'pcs' | 'clock' | 'bus' | 'log' | 'kv'>;
  /** Those that wait here. */
  incoming(): IncomingRequest[];
  /** Whether the person at that PC may see, and so perhaps answer, the request. */
  mayShow(publicKey: string, request: IncomingRequest): boolean;
  /** Whether this PC takes that one's word for who asks there. */
  counts(publicKey: string): boolean;
  /** The person whose PC that is, while it is for the person here to let in who asks there. */
  memberAt(publicKey: string): string | undefined;
  strayed(request: StrayRequest): void;
  /** Decides here, with the rights of the PC that asks. */
  decideFor(params: unknown, publicKey: string): void;
  changed(): void;
}

type Expiring<Request> = Request & { expiresAt: number };

/** Shows the requests that wait on one PC on the company's others. */
export class RequestRelay {
  readonly #held = new Map<string, RelayedRequest[]>();
  readonly #strays = new Map<string, Expiring<StrayRequest>[]>();
  readonly #sent = new Map<string, string>();
  readonly #stop: () => void;
  #timer?: NodeJS.Timeout;

  constructor(private readonly parts: RelayParts) {
    const { devices: mesh, bus, pcs } = parts.services;
    mesh.register('remote.requests', (payload, caller) => this.#receive(payload, caller));
    mesh.register('remote.decide', (params, caller) => {
      parts.decideFor(params, pcs.store.get(caller)?.publicKey ?? '');
      return { ok: true };
    });
    this.#stop = bus.on('device.upserted', ({ id, self, kind, status }) => {
      if (self || kind !== 'pc') return;
      if (status === 'online') {
        this.#sendTo(id);
        return;
      }
      this.#sent.delete(id);
      const [hadRequests, hadStrays] = [this.#held.delete(id), this.#strays.delete(id)];
      if (hadRequests || hadStrays) this.#update();
    });
  }

  requests(): RelayedRequest[] {
    return this.#open(this.#held);
  }

  strays(): StrayRequest[] {
    return this.#open(this.#strays).map(({ expiresAt: _, ...request }) => request);
  }

  send(): void {
    for (const { id } of this.parts.services.pcs.linked()) void this.#sendTo(id);
  }

  /** On the PC that holds it, which must be told where another PC names the same request. */
  async decide(params: JsonObject, via: string | undefined): Promise<void> {
    const named = this.requests().filter(
      ({ id, via: { deviceId } }) => id === params.id && deviceId === (via ?? deviceId),
    );
    const request = named.length === 1 ? named[0] : undefined;
    if (!request) throw new OstrelError('not_found', 'This request is no longer open: it was answered or has ended.');
    const { deviceId } = request.via;
    const drop = () => {
      this.#held.set(
        deviceId,
        (this.#held.get(deviceId) ?? []).filter(({ id }) => id !== request.id),
      );
      this.#update();
    };
    try {
      await this.parts.services.devices.call(deviceId, 'remote.decide', params, { timeoutMs: decideMs });
      drop();
    } catch (error) {
      if (error instanceof OstrelError && error.code === 'not_found') drop();
      throw error;
    }
  }

  stop(): void {
    this.#stop();
    clearTimeout(this.#timer);
    this.#held.clear();
    this.#strays.clear();
  }

  #open<Request>(held: ReadonlyMap<string, Expiring<Request>[]>): Expiring<Request>[] {
    const now = this.parts.services.clock.now();
    return [...held.values()].flat().filter(({ expiresAt }) => expiresAt > now);
  }

  async #sendTo(deviceId: string): Promise<void> {
    const { devices: mesh, pcs, clock, log } = this.parts.services;
    const key = pcs.store.get(deviceId)?.publicKey;
    if (!key || !mesh.isOnline(deviceId)) return;
    // The older phones that a request may replace are for this PC's people alone.
    const requests = this.parts
      .incoming()
      .filter((request) => this.parts.mayShow(key, request))
      .map(({ replaces: _, ...request }) => request)
      // The other PC may take only the first few.
      .reverse()
      .sort((a, b) => Number(b.hasPlace ?? false) - Number(a.hasPlace ?? false));
    const text = JSON.stringify(requests);
    if ((this.#sent.get(deviceId) ?? '[]') === text) return;
    this.#sent.set(deviceId, text);
    const shown = requests.map((request) => ({
      ...request,
      deviceKind: request.deviceKind === 'browser' ? 'web' : request.deviceKind,
    }));
    await mesh
      .call(deviceId, 'remote.requests', { at: clock.now(), requests: shown }, { timeoutMs: sendMs })
      .catch((error) => log.info('pairing requests not shown there', { deviceId, error: errorText(error) }));
  }

  #receive(payload: unknown, deviceId: string): JsonObject {
    const { services, counts, memberAt, strayed } = this.parts;
    const { name = '', publicKey = '', revokedAt } = services.pcs.store.get(deviceId) ?? {};
    if (!publicKey || revokedAt !== undefined) return { ok: true };
    const { at, requests } = asObject(payload);
    const now = services.clock.now();
    const life = { now, sentAt: typeof at === 'number' && Number.isFinite(at) ? at : now };
    const rows = asObjects(requests);
    if (counts(publicKey)) {
      const via = { deviceId, name: cleanDeviceName(name) || 'Device' };
      this.#hold(
        this.#held,
        deviceId,
        rows.slice(0, shownToAll).flatMap((row) => readRelayed(row, life, via) ?? []),
      );
      return { ok: true };
    }
    const person = memberAt(publicKey);
    if (person === undefined) return { ok: true };
    const strays = rows.slice(0, maxStrays).flatMap((row) => readStray(row, life, { deviceId, person }) ?? []);
    // The sender may make them up, and take them back, as fast as it likes. The list shows them all the same.
    const [first] = this.#strays.get(deviceId)?.length ? [] : strays;
    const sender = services.pcs.colleagueOf(deviceId) ?? deviceId;
    if (first && mayBring(services, sender, 'notices')) strayed(first);
    this.#hold(this.#strays, deviceId, strays);
    return { ok: true };
  }

  #hold<Request>(held: Map<string, Request[]>, deviceId: string, requests: Request[]): void {
    if (requests.length === 0 && !held.has(deviceId)) return;
    held.set(deviceId, requests);
    this.#update();
  }

  #update(): void {
    const { clock } = this.parts.services;
    clearTimeout(this.#timer);
    const ends = [...this.#open(this.#held), ...this.#open(this.#strays)].map(({ expiresAt }) => expiresAt);
    const next = Math.min(...ends);
    if (Number.isFinite(next)) this.#timer = setTimeout(() => this.#update(), timerDelay(next, clock.now())).unref();
    this.parts.changed();
  }
}

interface Life {
  sentAt: number;
  now: number;
}

/** The two PCs' clocks need not agree: only what is left of its life counts. */
function endOf({ expiresAt }: JsonObject, { sentAt, now }: Life): number | undefined {
  const left = Math.min(maxLifeMs, Number(expiresAt) - sentAt);
  return left > 0 ? now + left : undefined;
}

function deviceKindOf(row: JsonObject): DeviceKind | undefined {
  return deviceKinds.find((known) => known === (row.deviceKind === 'web' ? 'browser' : row.deviceKind));
}

/** The member answers for their own devices. */
function readStray(row: JsonObject, life: Life, at: StrayRequest['at']): Expiring<StrayRequest> | undefined {
  const [deviceKind, expiresAt] = [deviceKindOf(row), endOf(row, life)];
  if (!deviceKind || !expiresAt || row.kind !== 'company') return undefined;
  const proposedName = cleanDeviceName(row.proposedName, 80) || undefined;
  return dropUndefined({ deviceKind, name: cleanDeviceName(row.name) || 'A device', proposedName, at, expiresAt });
}

function readRelayed(row: JsonObject, life: Life, via: RelayedRequest['via']): RelayedRequest | undefined {
  const { id, kind, deviceId, fingerprint, code, address } = row;
  const [deviceKind, expiresAt] = [deviceKindOf(row), endOf(row, life)];
  const texts = [id, deviceId, fingerprint, code].map(asText);
  const patterns = [/^rr_[0-9a-f]{16}$/, /^[\w.:-]{1,80}$/, /^[0-9a-f]{64}$/, /^\d{4}$/];
  const isWhole = patterns.every((pattern, index) => pattern.test(texts[index] ?? ''));
  if (!isWhole || !deviceKind || !expiresAt || (kind !== 'company' && kind !== 'personal')) return undefined;
  const { n, name } = asObject(row.user);
  const [shownId = '', shownDevice = '', print = '', digits = ''] = texts;
  return dropUndefined({
    id: shownId,
    kind,
    deviceKind,
    deviceId: shownDevice,
    fingerprint: print,
    code: digits,
    via,
    name: cleanDeviceName(row.name) || 'Device',
    address: /^[\da-f.:]{2,45}$/i.test(asText(address)) ? asText(address) : undefined,
    expiresAt,
    hasPlace: row.hasPlace === true || undefined,
    proposedName: (kind === 'company' && cleanDeviceName(row.proposedName, 80)) || undefined,
    user:
      kind === 'personal' && Number.isSafeInteger(n)
        ? { n: Number(n), name: cleanDeviceName(name, 80) || `Person ${Number(n)}` }
        : undefined,
  });
}
