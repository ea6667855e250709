import { randomBytes } from 'node:crypto';
import { clamp } from '../../../common/clamp.ts';
import { dropUndefined } from '../../../common/columns.ts';
import type { CodeMeaning } from '../../../common/devices/pair-code.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import type { Decision, IncomingRequest } from '../../../common/records/pairing.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { fromBase64Url, sha256Hex, toBase64Url } from '../../../machine/encodings.ts';
import type { Log } from '../../../machine/log/log.ts';
import { isLoopback } from '../../net/incoming/addresses.ts';
import { FairPlaces } from '../../net/incoming/guest-places.ts';
import type { DeviceCert } from '../company/signed-formats.ts';
import type { DeviceIdentity } from '../device-identity.ts';
import { type Ephemeral, newEphemeral, sharedSecret } from '../link/agreement.ts';
import { cleanDeviceName, type DeviceInfo, readDeviceInfo } from '../mesh/device-info.ts';
import { AskLimit, type Sender, windowMs } from './ask-limit.ts';
import type { BrowserAnswer, CompanyAnswer } from './company-answer.ts';
import {
  bytesOf,
  commitment,
  mac,
  macOk,
  matchCode,
  newNonce,
  nonceOf,
  sealGrant,
  sessionKey,
  signedBytes,
  transcript,
  verifySide,
} from './pairing-crypto.ts';

const committedMs = minuteMs;
const shownMs = 5 * minuteMs;
const acceptedMs = minuteMs;
const compareMs = 6 * minuteMs;
const holdMs = 55_000;
/** Requests whose device has yet to prove its key. No person sees them, so they take nobody's place. */
const unproven = { each: 5, all: 256 };
const protocolVersion = 2;
const maxNameChars = 80;

type Stage = 'committed' | 'shown' | 'accepted' | 'declined' | 'expired' | 'cancelled';

interface Session {
  id: string;
  session: string;
  meaning: CodeMeaning;
  info: DeviceInfo;
  /** This device's own info, as it was sent. */
  mine: object;
  label: string;
  sender: Sender;
  /** The digits with which it has a place beside the crowd. */
  place?: string;
  own: Ephemeral;
  theirs: Uint8Array;
  na: Uint8Array;
  commit: string;
  stage: Stage;
  expiresAt: number;
  timer?: NodeJS.Timeout;
  waiters: Set<() => void>;
  t?: Uint8Array;
  key?: Uint8Array;
  code?: string;
  proposedName?: string;
  decision?: Decision;
  reason?: string;
  delivery?: Promise<string>;
}

/** A request that was accepted, for whoever adds the device to the company. */
export interface AcceptedRequest extends Decision {
  info: DeviceInfo;
  kind: CodeMeaning['kind'];
  /** It came through the relay, whose answers are small. */
  isShort: boolean;
}

interface TargetParts {
  clock: Clock;
  log: Log;
  identity: Pick<DeviceIdentity, 'deviceId' | 'publicKey' | 'sign'>;
  isFindable(): boolean;
  self(): object;
  meaningOf(code: string): Promise<CodeMeaning | undefined>;
  cert(): DeviceCert | undefined;
  companyName(): string;
  personName(user: number): string | undefined;
  /** Why the device with this key may not add one for that user. */
  refusal(deciderKey: string, target: number | 'new', kind: CodeMeaning['kind']): string | undefined;
  /** Adds the device to the company. */
  link(request: AcceptedRequest): Promise<CompanyAnswer | BrowserAnswer>;
  /** Takes it out again: the person there said no, or it never came. */
  unlink(deviceId: string): void;
  shown(request: IncomingRequest): void;
  changed(): void;
}

const notProved =
  'The other device could not prove its identity – or one of the two runs an older Tamsel: update both.';
const noLongerOpen = 'This request is no longer open.';

/** The side that is asked: holds the requests that wait for a person's answer. */
export class PairingTarget {
  readonly #sessions = new Map<string, Session>();
  readonly #unproven = new FairPlaces<Session>(unproven, (session) => this.#drop(session));
  readonly #limit: AskLimit;
  #placeEnds?: NodeJS.Timeout;

  constructor(private readonly parts: TargetParts) {
    this.#limit = new AskLimit(parts.clock);
  }

  /** Gives the answer as the other device reads it, whatever happens. */
  async handle(message: JsonObject, sender: Sender): Promise<JsonObject> {
    const { clock, log } = this.parts;
    for (const session of this.#sessions.values())
      if (this.#isWaiting(session) && session.expiresAt <= clock.now()) this.#end(session, 'expired');
    try {
      return { ok: true, ...(await this.#answer(message, sender)) };
    } catch (error) {
      log.info('pairing request failed', { kind: asText(message.kind).slice(0, 20), error: errorText(error) });
      const known = error instanceof OstrelError;
      const code = known ? error.code : 'bad_request';
      return { ok: false, error: { code, message: known ? error.message : 'The request failed.' } };
    }
  }

  holds(id: string): boolean {
    return [...this.#sessions.values()].some((session) => session.id === id);
  }

  incoming(): IncomingRequest[] {
    return [...this.#sessions.values()].filter(({ stage }) => stage === 'shown').map((session) => this.#view(session));
  }

  /** Others have asked so often that a new device is turned away. */
  isFull(): boolean {
    return this.#limit.isFull();
  }

  /** What a new device brings to be shown whoever else asks, while the person adds one. */
  get place(): string | undefined {
    return this.#limit.place;
  }

  /** For the device that the person adds now. Requests that are shown end by the person's no. */
  makeRoom(): void {
    this.#limit.makeRoom();
    this.parts.changed();
    clearTimeout(this.#placeEnds);
    this.#placeEnds = setTimeout(() => this.parts.changed(), windowMs + secondMs).unref();
  }

  stop(): void {
    clearTimeout(this.#placeEnds);
  }

  decide(id: string, accept: boolean, decision: Decision, deciderKey: string): void {
    const session = [...this.#sessions.values()].find((each) => each.id === id && each.stage === 'shown');
    if (!session) throw new OstrelError('not_found', `${noLongerOpen.slice(0, -1)}: it was answered or has ended.`);
    const { meaning, label, proposedName } = session;
    const isOther = decision.newPerson || (decision.user !== undefined && decision.user !== userOf(meaning));
    if (meaning.kind === 'personal' && isOther)
      throwBadRequest(`${label} joins as a device of the person whose My ID was typed.`);
    const user = userOf(meaning) ?? decision.user;
    const newPerson =
      user === undefined ? (decision.newPerson ?? (proposedName ? { name: proposedName } : undefined)) : undefined;
    if (accept && user === undefined && !newPerson)
      throwBadRequest('Name the person this device belongs to, or pick them.');
    const refusal = this.parts.refusal(deciderKey, user ?? 'new', meaning.kind);
    if (refusal) throw new OstrelError('forbidden', refusal);
    if (!accept) {
      this.#end(session, 'declined', 'The other device declined.');
      return;
    }
    const name = cleanDeviceName(decision.name);
    if (name) session.info = { ...session.info, name, ownName: label };
    const { by, plans, replaces } = decision;
    session.decision = dropUndefined({ user, newPerson, plans, replaces, by });
    this.#expireAt(session, Math.max(session.expiresAt, this.parts.clock.now() + acceptedMs));
    this.#end(session, 'accepted');
  }

  closeAll(reason = 'This device stopped accepting requests.'): void {
    for (const session of this.#sessions.values()) if (this.#isWaiting(session)) this.#end(session, 'declined', reason);
  }

  async #answer(message: JsonObject, sender: Sender): Promise<JsonObject> {
    const session = this.#sessions.get(asText(message.session));
    switch (message.kind) {
      case 'remote1':
        return this.#ask(message, sender);
      case 'remote2':
        return this.#reveal(message, session);
      case 'remote3':
        return this.#wait(message, session, sender.isRelayed === true);
      case 'remoteName':
        return this.#name(message, session);
      case 'remoteCancel':
        return this.#cancel(message, session);
      default:
        return throwBadRequest('Unknown request.');
    }
  }

  async #ask(message: JsonObject, sender: Sender): Promise<JsonObject> {
    const { identity, clock, isFindable, meaningOf, cert, companyName, personName, self } = this.parts;
    const forbidden = 'This device does not accept requests to join (settings.devices.findable).';
    if (!isFindable()) throw new OstrelError('forbidden', forbidden);
    const info = readDeviceInfo(message.device);
    const theirs = bytesOf(message.eph);
    if (!info || !theirs || message.v !== protocolVersion) throwBadRequest('Update Tamsel on the device that asks.');
    // Guessing codes is what the limit is for, so it counts before anything is said of one.
    const wasFull = this.isFull();
    const place = this.#limit.count(sender, message.place);
    if (this.isFull() !== wasFull) this.parts.changed();
    // Another of the company's PCs may keep it.
    if (message.place !== undefined && !place) throw new OstrelError('not_found', 'No such place is kept here.');
    const meaning = /^\d{9}$/.test(asText(message.code)) ? await meaningOf(asText(message.code)) : undefined;
    const own = cert();
    if (!meaning || !own) throw new OstrelError('not_found', 'This is not a device of the company that code names.');
    if (info.id === identity.deviceId || info.pub === toBase64Url(identity.publicKey))
      throwBadRequest('A device cannot join itself.');

    const [ephemeral, na] = [newEphemeral(), newNonce()];
    const commit = commitment(ephemeral.publicKey, theirs, na);
    const session: Session = {
      id: `rr_${randomBytes(8).toString('hex')}`,
      session: toBase64Url(randomBytes(16)),
      meaning,
      info,
      mine: self(),
      own: ephemeral,
      theirs,
      na,
      commit,
      label: cleanDeviceName(info.name) || (info.kind === 'pc' ? 'PC' : 'Phone'),
      sender,
      place,
      stage: 'committed',
      expiresAt: 0,
      waiters: new Set(),
    };
    this.#sessions.set(session.session, session);
    this.#expireAt(session, clock.now() + committedMs);
    this.#unproven.add(session, sender.address);
    const user = userOf(meaning);
    return dropUndefined({
      session: session.session,
      device: session.mine,
      eph: toBase64Url(ephemeral.publicKey),
      commit,
      kind: meaning.kind,
      cert: own,
      user,
      company: cleanDeviceName(companyName(), maxNameChars) || undefined,
      person: (user !== undefined && cleanDeviceName(personName(user), maxNameChars)) || undefined,
      owner: cleanDeviceName(personName(own.user), maxNameChars) || undefined,
    });
  }

  #reveal(message: JsonObject, session: Session | undefined): JsonObject {
    if (session?.stage !== 'committed') throw new OstrelError('not_found', noLongerOpen);
    const { identity, clock, log, shown, changed } = this.parts;
    const { mine, info, own, theirs, commit, meaning, na } = session;
    const sent = { ...info, kind: info.kind === 'browser' ? 'web' : info.kind };
    const t = transcript([mine, sent], [own.publicKey, theirs], commit, meaning);
    const nb = nonceOf(message.nb);
    // What follows happens once for each request.
    this.#drop(session);
    if (!nb || !verifySide(info.pub, 'B', t, message.sig)) throw new OstrelError('forbidden', notProved);
    // Not before: anybody can name another device's key.
    if ([...this.#sessions.values()].some((other) => other.stage === 'shown' && other.info.pub === info.pub))
      throw new OstrelError('conflict', 'A request from this device already waits for an answer.');
    if (session.place) this.#limit.takePlace(session.place);
    else this.#limit.countShown(session.sender);
    this.#sessions.set(session.session, session);
    session.t = t;
    session.key = sessionKey(sharedSecret(own.privateKey, theirs), t);
    session.code = matchCode(t, na, nb);
    session.stage = 'shown';
    this.#expireAt(session, clock.now() + shownMs);
    shown(this.#view(session));
    log.info('pairing request shown', { id: session.id, kind: meaning.kind, deviceKind: info.kind });
    changed();
    return { na: toBase64Url(na), sig: toBase64Url(identity.sign(signedBytes('A', t))) };
  }

  #name(message: JsonObject, session: Session | undefined): JsonObject {
    if (session?.stage !== 'shown' || !session.key) throw new OstrelError('not_found', noLongerOpen);
    const { name } = message;
    const isText = typeof name === 'string' && name.length <= 200;
    if (!isText || !macOk(mac(session.key, 'remote-name', [session.session, name]), message.mac)) throw notTheirs();
    const proposed = cleanDeviceName(name, maxNameChars) || undefined;
    if (session.meaning.kind === 'company' && proposed !== session.proposedName) {
      session.proposedName = proposed;
      this.parts.changed();
    }
    return {};
  }

  async #wait(message: JsonObject, session: Session | undefined, isRelayed: boolean): Promise<JsonObject> {
    if (!session?.key || !macOk(mac(session.key, 'remote-wait', [session.session]), message.mac))
      return { status: 'expired' };
    if (session.stage === 'shown') {
      // Only so many are answered at once through the meeting server, so its earlier wait ends.
      this.#wake(session);
      const ms = Math.min(holdMs, session.expiresAt - this.parts.clock.now());
      await new Promise<void>((resolve) => {
        session.waiters.add(resolve);
        setTimeout(resolve, ms).unref();
      });
    }
    if (session.stage === 'accepted') return this.#deliver(session, isRelayed);
    if (session.stage === 'declined') return { status: 'declined', reason: session.reason };
    return session.stage === 'shown' ? { status: 'pending', expiresAt: session.expiresAt } : { status: 'expired' };
  }

  /** The device is added only when it comes back for the answer, and once. */
  async #deliver(session: Session, isShort: boolean): Promise<JsonObject> {
    const { info, meaning, decision = {}, key, t, mine, id } = session;
    const { log, link } = this.parts;
    if (!key || !t) return { status: 'expired' };
    if (!session.delivery) {
      const sealed = async () => sealGrant(key, t, await link({ ...decision, info, kind: meaning.kind, isShort }));
      session.delivery = sealed();
      // The person there has yet to say yes, and a no comes for this session.
      this.#expireAt(session, Math.max(session.expiresAt, this.parts.clock.now() + compareMs));
    }
    try {
      const grant = await session.delivery;
      if (session.stage !== 'accepted') return { status: 'expired' };
      log.info('pairing request linked', { id, kind: meaning.kind, deviceKind: info.kind });
      return { status: 'accepted', device: mine, mac: mac(key, 'remote-accept', [mine, toBase64Url(t)]), grant };
    } catch (error) {
      log.warn('pairing request not linked', { id, error: errorText(error) });
      const known = error instanceof OstrelError;
      session.stage = 'declined';
      session.reason = known ? error.message : 'The other device could not add this device.';
      return { status: 'declined', reason: session.reason };
    }
  }

  #cancel(message: JsonObject, session: Session | undefined): JsonObject {
    if (!session) return {};
    if (session.key && !macOk(mac(session.key, 'remote-cancel', [session.session]), message.mac)) throw notTheirs();
    if (this.#isWaiting(session) || session.stage === 'accepted') {
      this.#end(session, 'cancelled', 'Cancelled on the other device.');
      this.#drop(session);
      const { id } = session.info;
      session.delivery?.then(() => this.parts.unlink(id)).catch(() => {});
    }
    return {};
  }

  #isWaiting({ stage }: Session): boolean {
    return stage === 'committed' || stage === 'shown';
  }

  #end(session: Session, stage: Stage, reason?: string): void {
    const wasShown = session.stage === 'shown';
    session.stage = stage;
    session.reason = reason;
    this.#wake(session);
    if (wasShown) this.parts.changed();
  }

  #wake({ waiters }: Session): void {
    for (const wake of waiters) wake();
    waiters.clear();
  }

  #expireAt(session: Session, at: number): void {
    session.expiresAt = at;
    clearTimeout(session.timer);
    const expire = () => {
      if (this.#isWaiting(session)) this.#end(session, 'expired');
      this.#drop(session);
    };
    session.timer = setTimeout(expire, clamp(at - this.parts.clock.now(), 0, compareMs)).unref();
  }

  #drop(session: Session): void {
    clearTimeout(session.timer);
    this.#unproven.leave(session);
    this.#sessions.delete(session.session);
  }

  #view(session: Session): IncomingRequest {
    const { id, meaning, info, label, code = '', sender, place, expiresAt, proposedName } = session;
    const address = sender.address && !isLoopback(sender.address) ? sender.address : undefined;
    const n = userOf(meaning);
    const name = n === undefined ? '' : cleanDeviceName(this.parts.personName(n), maxNameChars);
    return dropUndefined({
      id,
      kind: meaning.kind,
      deviceKind: info.kind,
      deviceId: info.id,
      name: label,
      code,
      address,
      expiresAt,
      fingerprint: sha256Hex(fromBase64Url(info.pub)),
      proposedName,
      hasPlace: place ? true : undefined,
      user: n === undefined ? undefined : { n, name: name || `Person ${n}` },
    });
  }
}

function userOf(meaning: CodeMeaning): number | undefined {
  return meaning.kind === 'personal' ? meaning.user : undefined;
}

function notTheirs(): OstrelError {
  return new OstrelError('forbidden', 'Not your request.');
}
