import { dropUndefined } from '../../../common/columns.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import type { DeviceKind } from '../../../common/records/device.ts';
import type { IncomingRequest, RelayedRequest } from '../../../common/records/pairing.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { linkRole } from '../link-role.ts';
import { cleanDeviceName } from '../mesh/device-info.ts';
import { shownToAll } from './ask-limit.ts';

const maxRows = { own: shownToAll, colleague: 3 };
const maxLifeMs = 6 * minuteMs;
const sendMs = 10_000;
const decideMs = 15_000;
const deviceKinds: readonly DeviceKind[] = ['pc', 'phone', 'browser'];

interface RelayParts {
  services: Pick<Services, 'devices' | 'pcs' | 'clock' | 'bus' | 'log'>;
  /** Those that wait here. */
  incoming(): IncomingRequest[];
  /** Whether this PC shows that request, or another with that code, or did a moment ago. */
  isShownHere(request: IncomingRequest): boolean;
  /** Whether the person at that PC may see, and so perhaps answer, the request. */
  mayShow(publicKey: string, request: IncomingRequest): boolean;
  /** One that asks at a member's PC, whose person may not answer it. */
  shown(request: RelayedRequest): void;
  /** Decides here, with the rights of the PC that asks. */
  decideFor(params: unknown, publicKey: string): void;
  changed(): void;
}

/** Shows the requests that wait on one PC on the company's others. */
export class RequestRelay {
  readonly #held = new Map<string, RelayedRequest[]>();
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
      if (this.#held.delete(id)) this.#update();
    });
  }

  requests(): RelayedRequest[] {
    const now = this.parts.services.clock.now();
    return [...this.#held.values()].flat().filter(({ expiresAt }) => expiresAt > now);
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
    const { pcs, clock } = this.parts.services;
    const sender = pcs.store.get(deviceId);
    if (!sender || sender.revokedAt !== undefined) return { ok: true };
    const { at, requests } = asObject(payload);
    const now = clock.now();
    const sentAt = typeof at === 'number' && Number.isFinite(at) ? at : now;
    const via = { deviceId, name: cleanDeviceName(sender.name) || 'Device' };
    const isColleague = linkRole(sender) === 'employee';
    const rows = asObjects(requests)
      .slice(0, isColleague ? maxRows.colleague : maxRows.own)
      .flatMap((row) => readRelayed(row, { sentAt, now, via }) ?? [])
      .map(({ hasPlace, ...request }) => (hasPlace && !isColleague ? { ...request, hasPlace } : request))
      // The sender may lend a stranger's request the name and the code of an honest one.
      .filter((request) => !this.parts.isShownHere(request));
    const held = this.#held.get(deviceId);
    if (rows.length === 0 && !held) return { ok: true };
    // One at a time: the sender may make them up.
    const first = rows.find(({ kind }) => kind === 'company');
    if (first && !held?.length && isColleague) this.parts.shown(first);
    this.#held.set(deviceId, rows);
    this.#update();
    return { ok: true };
  }

  #update(): void {
    const { clock } = this.parts.services;
    clearTimeout(this.#timer);
    const next = Math.min(...this.requests().map(({ expiresAt }) => expiresAt));
    if (Number.isFinite(next)) this.#timer = setTimeout(() => this.#update(), next - clock.now()).unref();
    this.parts.changed();
  }
}

/** The two PCs' clocks need not agree: only what is left of its life counts. */
function readRelayed(
  row: JsonObject,
  { sentAt, now, via }: { sentAt: number; now: number; via: RelayedRequest['via'] },
): RelayedRequest | undefined {
  const { id, kind, deviceId, fingerprint, code, address, expiresAt } = row;
  const deviceKind = deviceKinds.find((known) => known === (row.deviceKind === 'web' ? 'browser' : row.deviceKind));
  const texts = [id, deviceId, fingerprint, code].map(asText);
  const patterns = [/^rr_[0-9a-f]{16}$/, /^[\w.:-]{1,80}$/, /^[0-9a-f]{64}$/, /^\d{4}$/];
  const isWhole = patterns.every((pattern, index) => pattern.test(texts[index] ?? ''));
  if (!isWhole || !deviceKind || (kind !== 'company' && kind !== 'personal')) return undefined;
  const left = Math.min(maxLifeMs, Number(expiresAt) - sentAt);
  if (!(left > 0)) return undefined;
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
    expiresAt: now + left,
    hasPlace: row.hasPlace === true || undefined,
    proposedName: (kind === 'company' && cleanDeviceName(row.proposedName, 80)) || undefined,
    user:
      kind === 'personal' && Number.isSafeInteger(n)
        ? { n: Number(n), name: cleanDeviceName(name, 80) || `Person ${Number(n)}` }
        : undefined,
  });
}
