import { attempt } from '../../../common/attempt.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { type CodeMeaning, isNineDigitCode } from '../../../common/devices/pair-code.ts';
import { strayHelp, strayTitle } from '../../../common/devices/stray-request.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { joinTag, type LastingNotice } from '../../../common/notices.ts';
import type { Device } from '../../../common/records/device.ts';
import type {
  Decision,
  IncomingRequest,
  NewPerson,
  PairingState,
  StrayRequest,
} from '../../../common/records/pairing.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { PairingEndpoint } from '../../net/incoming/pair-post.ts';
import type { Services } from '../../services.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { holdsOwnThings } from '../../sync/members/own-things.ts';
import { myIdOf } from '../company/company-id-code.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { ceoDevice, countsForRequests, mayAddDevice, mayShowRequest } from '../company/company-rights.ts';
import { leftCompanyOf } from '../company/left-companies.ts';
import { type DiscoveryHello, DiscoveryResponder, searchLan } from '../discovery/lan-discovery.ts';
import { knows } from '../known-since.ts';
import type { Post } from './ask-target.ts';
import type { CompanyJoiningNeeds } from './company-joining.ts';
import { CompanyJoining } from './company-joining.ts';
import { CompanyReturn } from './company-return.ts';
import { findByCode } from './find-by-code.ts';
import { linkAcceptedDevice } from './link-accepted-device.ts';
import { Newcomers } from './newcomers.ts';
import { PairingJoiner } from './pairing-joiner.ts';
import { PairingTarget } from './pairing-target.ts';
import { readDecision } from './read-decision.ts';
import { RequestRelay } from './request-relay.ts';

const maxNameChars = 80;
const letsInNobodyNew =
  'The PC that answered lets in nobody new. Enter the code again while a PC of the company’s owner can be reached.';

interface PairingParts {
  services: CompanyJoiningNeeds & Pick<Services, 'identity' | 'sync' | 'security' | 'accounts' | 'pwa' | 'people'>;
  island: CompanyIsland;
  /** The person lets others find this PC, and its door may open. */
  mayBeFound(): boolean;
  post: Post;
  discoveryTargets?: readonly string[];
  meeting(code: string, signal: AbortSignal): Promise<DiscoveryHello[]>;
  createPerson(person: NewPerson): string;
  companyName(): string;
  joinedCompany(companyName: string, personName?: string): void;
  holdListener(): Promise<() => void>;
  peerPort(): number | undefined;
}

/** Brings new devices into the company, and this one into another. */
export class PairingService implements PairingEndpoint {
  readonly target: PairingTarget;
  readonly joiner: PairingJoiner;
  readonly #joining: CompanyJoining;
  readonly #newcomers: Newcomers;
  readonly #relay: RequestRelay;
  readonly #responder: DiscoveryResponder;
  readonly #stops: (() => void)[];
  #wasFindable?: boolean;
  #isStopped = false;

  constructor(private readonly parts: PairingParts) {
    const { services, island } = parts;
    const { clock, log, identity, numbers } = services;
    const changed = () => this.#changed();
    const shared = { clock, log, changed };
    this.#newcomers = new Newcomers(services);
    this.target = new PairingTarget({
      ...shared,
      identity,
      self: () => this.#self(),
      isFindable: () => this.findable(),
      meaningOf: (code) => this.#meaningOf(code),
      cert: () => island.cert(),
      companyName: () => parts.companyName(),
      personName: (user) => numbers.user(user)?.name,
      // The others take this PC's word for whom it lets in, and not that of whoever pressed "Accept" elsewhere.
      refusal: (decider, target, kind) =>
        mayAddDevice(numbers, decider, target, kind) ?? mayAddDevice(numbers, island.selfKey, target, kind),
      link: (request) => linkAcceptedDevice(services, { ...parts, newcomers: this.#newcomers }, request),
      unlink: (deviceId) => this.#newcomers.takeOut(deviceId),
      shown: (request) => this.#notify(joinNotice(request)),
    });
    this.#joining = new CompanyJoining(parts);
    const back = new CompanyReturn(parts);
    // What lies on those belongs to somebody in that company already.
    const isKnownThere = () => services.workStop.isRemoved || (isMembersPc(services.db) && this.#isInCompany());
    const asItself = async () => ({ self: this.#self(), sign: (data: Uint8Array) => identity.sign(data) });
    this.joiner = new PairingJoiner({
      ...shared,
      asker: () => (isKnownThere() ? back.asker() : asItself()),
      check: (exchange) => (isKnownThere() ? back.check(exchange) : refuseBesideLeft(services, exchange.companyKey)),
      refusal: () => this.#joinRefusal(),
      holdListener: parts.holdListener,
      post: parts.post,
      find: (code, isRefused) => {
        const lan = (isMeant: (answer: DiscoveryHello) => boolean) =>
          searchLan(identity.deviceId, isMeant, parts.discoveryTargets);
        return findByCode(code, { lan, meeting: parts.meeting }, isRefused);
      },
      offered: (answer, from, personName) =>
        (isKnownThere() ? back : this.#joining).offer({ answer, from, personName }),
    });
    this.#relay = new RequestRelay({
      services,
      changed: () => this.#tellPages(),
      incoming: () => this.#incomingHere(),
      mayShow: (key, request) => mayShowRequest(numbers, key, request),
      counts: (key) => countsForRequests(numbers, key),
      memberAt: (key) => {
        const person = numbers.user(numbers.deviceByKey(key)?.user ?? 0);
        return ceoDevice(numbers, island.selfKey) && person?.name;
      },
      strayed: (request) => this.#notify(strayNotice(request)),
      decideFor: (params, key) => {
        const { id, accept, decision } = readDecision(params);
        this.#decideHere(id, accept, decision, key);
      },
    });
    this.#responder = new DiscoveryResponder(parts.discoveryTargets);
    this.#stops = [island.onChange(() => this.refresh()), services.bus.on('settings.updated', () => this.refresh())];
  }

  /** Answers on the network while this PC may be found, and turns away who waits once it may not. */
  refresh(): void {
    if (this.#isStopped) return;
    const findable = this.findable();
    this.#responder.answer(findable ? () => this.hello() : undefined);
    if (!findable) this.target.closeAll();
    if (this.#wasFindable !== undefined && this.#wasFindable !== findable) this.#tellPages();
    this.#wasFindable = findable;
  }

  /** Ends what the last runtime left half done. */
  async start(): Promise<void> {
    this.refresh();
    this.#newcomers.start();
    await this.#joining.resume();
  }

  stop(): void {
    this.#isStopped = true;
    for (const stop of this.#stops) stop();
    attempt(() => this.joiner.cancel());
    this.target.stop();
    this.#newcomers.stop();
    this.#relay.stop();
    this.#responder.close();
  }

  findable(): boolean {
    const { island, mayBeFound } = this.parts;
    return attempt(() => mayBeFound() && (island.keys.pub !== undefined || island.keys.hasStoredRow())) ?? false;
  }

  state(): PairingState {
    const { services, island } = this.parts;
    const { id: deviceId = '', name = '', fingerprint = '' } = services.pcs.self() ?? {};
    const ceo = ceoDevice(services.numbers, island.selfKey) ? (true as const) : undefined;
    const own = { deviceId, name, fingerprint, findable: this.findable(), ceo };
    const strays = this.#relay.strays();
    return dropUndefined({
      self: dropUndefined({ ...own, ...island.ids(), ...island.self() }),
      incoming: [...this.#incomingHere(), ...this.#relay.requests()].map((request) => this.#withPerson(request)),
      strays: strays.length > 0 ? strays : undefined,
      isFull: this.target.isFull() || undefined,
      place: this.target.place,
      outgoing: this.joiner.outgoing(),
    });
  }

  /** The person's answer, here or on the PC that the request waits on. */
  async decide(id: string, accept: boolean, { via, ...decision }: Decision & { via?: string }): Promise<void> {
    if (!via && this.target.holds(id)) return this.#decideHere(id, accept, decision, this.parts.island.selfKey);
    const { by: _, ...told } = decision;
    const waitsOn = via ? this.parts.services.pcs.store.get(via) : undefined;
    if (waitsOn && !knows(waitsOn, 'tickedPlans')) {
      if (told.plans === false)
        throw new OstrelError(
          'conflict',
          `Update Tamsel on ${waitsOn.name} first: it would give that PC the sign-ins of your AI plans.`,
        );
      delete told.plans;
    }
    await this.#relay.decide(dropUndefined({ id, accept, ...told }), via);
  }

  wellKnown(): JsonObject {
    const { deviceId, name, fingerprint, findable } = this.state().self;
    const facts = { app: 'ostrel', protocol: 2, deviceId, name, fingerprint, peerPort: this.parts.peerPort() };
    return dropUndefined({ ...facts, findable: findable || undefined });
  }

  hello(): DiscoveryHello | undefined {
    const { services, island, companyName } = this.parts;
    const { cert, users } = island.relay();
    if (!this.findable() || !cert) return undefined;
    const { id: deviceId, name, pub, addresses } = services.devices.selfInfo();
    const company = companyName().trim().slice(0, maxNameChars) || undefined;
    const { fingerprint } = services.identity;
    return dropUndefined({ deviceId, name, fingerprint, pub, addresses, cert, users, company });
  }

  async handle(body: unknown, { address }: { address: string }): Promise<{ status: number; body: unknown }> {
    const caller = { address, isRelayed: address.startsWith('relay:') };
    return { status: 200, body: await this.target.handle(isPlainObject(body) ? body : {}, caller) };
  }

  /** With the rights of the device at which the person answered. */
  #decideHere(id: string, accept: boolean, decision: Decision, key: string): void {
    const { numbers } = this.parts.services;
    const by = decision.by ?? numbers.deviceByKey(key)?.n;
    // Members let in their own devices, and give themselves nothing of the company's by that.
    const plans = ceoDevice(numbers, key) ? decision.plans : undefined;
    this.target.decide(id, accept, { ...decision, plans, by }, key);
  }

  #self(): object {
    const { role: _, ...info } = this.parts.services.devices.selfInfo();
    return { ...info, kind: 'pc' };
  }

  async #meaningOf(code: string): Promise<CodeMeaning | undefined> {
    const { services, island } = this.parts;
    if (!isNineDigitCode(code) || !(await island.keys.ready())) return undefined;
    const { pub, companyId } = island.keys;
    if (code === companyId) {
      if (!ceoDevice(services.numbers, island.selfKey)) throw new OstrelError('not_found', letsInNobodyNew);
      return { kind: 'company' };
    }
    const user = pub && island.relay().users.find((n) => myIdOf(pub, n) === code);
    return user ? { kind: 'personal', user } : undefined;
  }

  #notify(notice: LastingNotice): void {
    const { notifications, log } = this.parts.services;
    guarded(log, 'join request not announced', () => notifications.notify('this PC', notice));
  }

  #incomingHere(): IncomingRequest[] {
    const { pwa, numbers } = this.parts.services;
    return this.target.incoming().map((request) => {
      if (request.deviceKind === 'pc') return request;
      const asked = request.user && numbers.user(request.user.n)?.ref;
      const replaces = pwa
        .twinsOf(request.name, request.deviceKind)
        .filter(({ personId = humanId }) => !asked || personId === asked);
      return replaces.length > 0 ? { ...request, replaces } : request;
    });
  }

  #withPerson<Request extends IncomingRequest>(request: Request): Request {
    const id = request.user && this.parts.services.numbers.user(request.user.n)?.ref;
    return request.user && id ? { ...request, user: { ...request.user, id } } : request;
  }

  #isInCompany(): boolean {
    // The browsers in which the person signed in go with this PC.
    const isOther = ({ self, kind, status }: Device) => !self && kind !== 'browser' && status !== 'revoked';
    return this.parts.services.pcs.store.list().some(isOther);
  }

  #joinRefusal(): string | undefined {
    const { services, island } = this.parts;
    const companyId = island.keys.companyId ?? island.keys.storedCompanyId;
    if (!this.#isInCompany() || !companyId || services.workStop.isRemoved) return undefined;
    if (isMembersPc(services.db) && !holdsOwnThings(services)) return undefined;
    return `This device is in a company already (Company ID ${companyId}). To join another one, add a company in the menu at your picture.`;
  }

  #changed(): void {
    this.#tellPages();
    void guardedAsync(this.parts.services.log, 'pairing requests not shown', async () => this.#relay.send());
  }

  #tellPages(): void {
    const { bus, log } = this.parts.services;
    guarded(log, 'remote state not sent', () => bus.emit('remote.updated', this.state()));
  }
}

/** It would stand twice on this PC, and what the older one holds alone would reach nobody. */
function refuseBesideLeft(services: Pick<Services, 'host'>, companyKey: string): void {
  const left = leftCompanyOf(services, companyKey);
  if (!left) return;
  const text = `This PC has ${left.label} already, from before it was removed, and joins it again there with all that it holds. Open it in the menu at your picture, and enter the code in Settings › Devices.`;
  throw new OstrelError('conflict', text, { details: { leftCompany: left.id } });
}

function strayNotice(request: StrayRequest): LastingNotice {
  return { kind: 'important', title: strayTitle(request), body: strayHelp, route: '#/settings/devices' };
}

function joinNotice({ id, name, deviceKind, code, kind, user }: IncomingRequest): LastingNotice {
  const device = { pc: name, phone: `The phone ${name}`, browser: `The browser ${name}` }[deviceKind];
  const as = kind === 'personal' && user ? `As ${user.name}'s device. ` : 'As a device of the company. ';
  const who = deviceKind === 'pc' ? name : 'it';
  return {
    kind: 'important',
    title: `${device} asks to join · code ${code}`,
    body: `${as}Accept in Settings › Devices if ${who} shows the same code.`,
    route: '#/settings/devices',
    tag: joinTag(id),
  };
}
