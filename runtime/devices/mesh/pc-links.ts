import { secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { ceoDevice, liveDevice } from '../company/company-rights.ts';
import type { LinkChannel } from '../link/link-channel.ts';
import type { PeerRpc } from '../link/peer-rpc.ts';

/** Below this level of the protocol a link carries nothing but the older PC's update. */
const lowestProtocol = 2;
/** The same for a member's PC: an older one merges the company's lists by rules of its own, and ends with others. */
const lowestOfMembers = 4;
const raceMs = 10 * secondMs;

export interface PcLink {
  deviceId: string;
  channel: LinkChannel;
  rpc: PeerRpc;
  /** The device that opened it. */
  dialler: string;
  at: number;
  isOutdated: boolean;
  /** The other PC found this one outdated. */
  findsUsOutdated?: boolean;
  hasWonRace?: boolean;
  /** When the network changed under it. */
  touchedAt?: number;
  /** The phones and browsers that the person has open at that PC of theirs. */
  clients?: ReadonlySet<unknown>;
}

/** At most one link to each PC. */
export class PcLinks {
  readonly #links = new Map<string, PcLink>();
  /** They lost a race or were dropped, and what was called on them goes on to its end, unless the PC loses its rights. */
  readonly #retired = new Set<PcLink>();

  constructor(
    private readonly services: Pick<Services, 'clock' | 'pcs' | 'numbers'>,
    private readonly onClosed: (link: PcLink, code: number, reason: unknown) => void,
  ) {}

  get(deviceId: string): PcLink | undefined {
    const link = this.#links.get(deviceId);
    return link?.channel.closed ? undefined : link;
  }

  all(): PcLink[] {
    return [...this.#links.values()].filter(({ channel }) => !channel.closed);
  }

  /** Gives the link that stays: when two PCs dial each other at once, both keep the one of the smaller id. */
  attach(channel: LinkChannel, rpc: PeerRpc, dialler: string): PcLink {
    const deviceId = channel.peer.id;
    const at = this.services.clock.now();
    const link: PcLink = { deviceId, channel, rpc, dialler, at, isOutdated: this.#isOutdated(channel.peer) };
    const existing = this.get(deviceId);
    const designated = [this.services.pcs.self()?.id ?? '', deviceId].sort()[0];
    const isRace = existing && existing.dialler !== dialler && at - existing.at < raceMs && !existing.hasWonRace;
    if (isRace && existing.dialler === designated && dialler !== designated) {
      existing.hasWonRace = true;
      this.#retire(link);
      return existing;
    }
    this.#links.set(deviceId, link);
    if (isRace) this.#retire(existing);
    else existing?.channel.close();
    channel.onClose((code, reason) => {
      this.#left(link);
      if (this.#links.get(deviceId) !== link) return;
      this.#links.delete(deviceId);
      this.onClosed(link, code, reason);
    });
    return link;
  }

  #isOutdated({ id, version }: LinkChannel['peer']): boolean {
    const { pcs, numbers } = this.services;
    const key = pcs.store.get(id)?.publicKey ?? '';
    const isMembers = liveDevice(numbers, key) !== undefined && ceoDevice(numbers, key) === undefined;
    return version.p < (isMembers ? lowestOfMembers : lowestProtocol);
  }

  /** For good: the other side's open calls end too. */
  drop(deviceId: string): void {
    const links = this.#with(deviceId);
    this.#links.delete(deviceId);
    for (const { rpc } of links) rpc.stop();
  }

  /** Ends what the PC has running here. */
  endCalls(deviceId: string): void {
    for (const { rpc } of this.#with(deviceId)) rpc.endCalls();
  }

  #with(deviceId: string): PcLink[] {
    return [...this.#links.values(), ...this.#retired].filter((link) => link.deviceId === deviceId);
  }

  #retire(link: PcLink): void {
    this.#retired.add(link);
    link.channel.onClose(() => this.#left(link));
    link.rpc.retire();
  }

  /** Its channel has closed. */
  #left(link: PcLink): void {
    this.#retired.add(link);
    for (const each of this.#retired) if (each.channel.closed && !each.rpc.isServing) this.#retired.delete(each);
  }
}
