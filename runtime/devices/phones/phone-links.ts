import { errorText } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { type Device, isLinkablePhone } from '../../../common/records/device.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { LinkSigner } from '../link/handshake.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { LinkWire } from '../link/link-wire.ts';
import { type Admission, acceptLink } from '../link/open-link.ts';
import type { CompanyAnswer } from '../pairing/company-answer.ts';
import type { PhoneDoor } from '../relay/relay-ways.ts';
import { serveOutdatedPhone } from './outdated-phone.ts';
import type { PhoneHub } from './phone-hub.ts';
import { type PhonePath, PhoneTraffic } from './phone-traffic.ts';

interface Parts {
  services: Pick<Services, 'identity' | 'pcs' | 'log' | 'clock' | 'outside'>;
  hub: Pick<PhoneHub, 'add' | 'mayLink' | 'isCurrent'>;
  /** Takes in a phone that signed rows vouch for. */
  admit(rows: JsonObject[], publicKey: string, deviceId: string): Promise<boolean>;
  /** What the phone needs to be one of the company's. */
  enrol(deviceId: string): CompanyAnswer;
}

type Trust = (publicKey: Uint8Array, id: string, rows: JsonObject[]) => Admission | undefined;

/** The oldest link protocol that this PC speaks with a phone. */
const oldestProtocol = 3;
/** A phone changes between ways, and an old one may take a while to close. More would keep others out. */
const maxChannelsEach = 4;
const enrolPauseMs = secondMs;
const unknownDevice = [4003, 'unknown device'] as const;

/** Takes the links of phones, and hands the good ones on. */
export class PhoneLinks implements PhoneDoor {
  readonly #traffic: PhoneTraffic;
  readonly #channels = new Set<LinkChannel>();
  readonly #listeners = new Set<() => void>();

  constructor(private readonly parts: Parts) {
    this.#traffic = new PhoneTraffic(parts.services.log, parts.services.clock, () => this.#changed());
  }

  async accept(wire: LinkWire, phone: Device): Promise<void> {
    const isMeant = (key: Uint8Array) => toBase64Url(key) === phone.publicKey && this.#known(key) === phone.id;
    await this.#serve(wire, 'relay', (key) => (isMeant(key) ? { deviceId: phone.id } : undefined));
  }

  acceptDirect(wire: LinkWire): Promise<string> {
    return this.#serve(wire, 'direct', (...hello) => this.#admission(...hello));
  }

  async acceptUnknown(wire: LinkWire): Promise<void> {
    await this.#serve(wire, 'relay', (...hello) => this.#admission(...hello));
  }

  traffic(): ReturnType<PhoneTraffic['list']> {
    return this.#traffic.list();
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  prune(): void {
    for (const channel of [...this.#channels]) {
      const { id, publicKey } = channel.peer;
      if (this.#known(publicKey) !== id || !this.parts.hub.isCurrent(id)) channel.close();
    }
  }

  close(): void {
    for (const channel of [...this.#channels]) channel.close();
    this.#traffic.flush();
  }

  /** The id of the phone with that key, if it may link. */
  #known(publicKey: Uint8Array): string | undefined {
    const phone = this.parts.services.pcs.store.byFingerprint(sha256Hex(publicKey));
    if (!isLinkablePhone(phone) || phone.publicKey !== toBase64Url(publicKey)) return undefined;
    return this.parts.hub.mayLink(phone.id) ? phone.id : undefined;
  }

  #admission(key: Uint8Array, id: string, rows: JsonObject[]): Admission | undefined {
    const deviceId = this.#known(key);
    if (deviceId) return { deviceId };
    if (rows.length === 0) return undefined;
    return {
      deviceId: id,
      admit: async () => (await this.parts.admit(rows, toBase64Url(key), id)) && this.#known(key) === id,
    };
  }

  async #serve(wire: LinkWire, path: PhonePath, trust: Trust): Promise<string> {
    let early = 0;
    let count = (bytes: number) => {
      early += bytes;
    };
    const { log, clock } = this.parts.services;
    const signer = this.#signer();
    const channel = await acceptLink(
      countingWire(wire, (bytes) => count(bytes)),
      signer,
      { trust },
    );
    const { id: deviceId, publicKey, version } = channel.peer;
    if (this.#known(publicKey) !== deviceId) {
      wire.close(...unknownDevice);
      throw new Error('The phone was removed during the handshake');
    }
    wire.trusted?.();
    if (version.p < oldestProtocol) {
      log.info('phone app too old for this PC: it has to update', { deviceId, protocol: version.p, app: version.app });
      this.#turnAway(channel, signer.app);
      return deviceId;
    }
    count = (bytes) => this.#traffic.add(deviceId, path, bytes);
    count(early);
    const [released, since] = [this.#traffic.opened(deviceId, path), clock.now()];
    this.#keep(channel, () => {
      released();
      log.info('phone channel ended', { deviceId, path, ms: clock.now() - since });
      this.#changed();
    });
    if (!channel.closed) {
      this.#answerEnrolments(channel);
      this.parts.hub.add(channel, deviceId, path);
    }
    this.#changed();
    return deviceId;
  }

  #signer(): LinkSigner {
    const { identity, pcs } = this.parts.services;
    const { deviceId, publicKey } = identity;
    const app = pcs.self()?.caps.version;
    return { deviceId, publicKey, sign: (data) => identity.sign(data), app };
  }

  #keep(channel: LinkChannel, onEnd?: () => void): void {
    const end = () => {
      if (this.#channels.delete(channel)) onEnd?.();
    };
    this.#channels.add(channel);
    channel.onClose(end);
    if (channel.closed) end();
    const others = [...this.#channels].filter(({ peer }) => peer.id === channel.peer.id);
    for (const oldest of others.slice(0, -maxChannelsEach)) oldest.close();
  }

  /** It learns that it has to be updated, and nothing else. */
  #turnAway(channel: LinkChannel, app: string | undefined): void {
    if (!channel.closed) channel.send({ t: 'floor', need: oldestProtocol, app });
    if (channel.closed) throw new Error('The phone app is older than this PC links with');
    this.#keep(channel);
    serveOutdatedPhone(channel, { app, page: this.parts.services.outside.addresses.productPage });
  }

  /** One at a time, with a pause between: each takes a while to put together. */
  #answerEnrolments(channel: LinkChannel): void {
    let [isAsked, isBusy] = [false, false];
    const answer = () => {
      isBusy = isAsked && !channel.closed;
      if (!isBusy) return;
      isAsked = false;
      this.#sendEnrolment(channel);
      setTimeout(answer, enrolPauseMs).unref();
    };
    channel.onMessage((message) => {
      if (!isPlainObject(message) || message.t !== 'enrol') return;
      isAsked = true;
      if (!isBusy) answer();
    });
  }

  #sendEnrolment(channel: LinkChannel): void {
    try {
      channel.send({ t: 'enrolled', ...this.parts.enrol(channel.peer.id) });
    } catch (error) {
      if (!channel.closed) channel.send({ t: 'enrolled', error: firstChars(errorText(error), 200) });
    }
  }

  #changed(): void {
    for (const listener of [...this.#listeners]) guarded(this.parts.services.log, 'phone change hook failed', listener);
  }
}

function countingWire(wire: LinkWire, count: (bytes: number) => void): LinkWire {
  wire.onMessage((frame) => count(frame.length));
  return {
    send(frame, left) {
      count(Buffer.byteLength(frame));
      wire.send(frame, left);
    },
    pause: () => wire.pause?.(),
    resume: () => wire.resume?.(),
    close: (code, reason) => wire.close(code, reason),
    onMessage: (listener) => wire.onMessage(listener),
    onClose: (listener) => wire.onClose(listener),
  };
}
