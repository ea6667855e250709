import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import type { PeerMethod } from '../../devices/company/company-rights.ts';
import type { Services } from '../../services.ts';
import { hearCompanyFirst } from '../members/company-first.ts';
import { bothKeepCompany, readHeldVersions } from '../records/claims.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { answerDigests } from './digests.ts';

type SyncMethod = Extract<PeerMethod, 'sync.have' | 'sync.units' | 'sync.seen' | 'sync.digest' | 'sync.lists'>;

/** What the company's other devices ask of this one to keep the records alike. */
export function syncMethods(
  services: Pick<Services, 'sync' | 'db' | 'numbers'>,
): Record<SyncMethod, (params: unknown, caller: string) => Promise<unknown>> {
  const { records, links } = services.sync;
  const peerOf = (caller: string, refusal: string): SyncPeer => {
    const peer = records.peer(caller);
    if (!peer) throw new OstrelError('forbidden', refusal);
    return peer;
  };
  /** What is said in numbers needs those of both sides to be the same. */
  const agreed = (caller: string): SyncPeer => {
    const peer = peerOf(caller, 'This device takes no sync from that device.');
    if (!records.self()) throw new OstrelError('unavailable', 'This device has no number yet.');
    records.refuseOtherNumbers(peer);
    return peer;
  };
  return {
    async 'sync.lists'(params, caller) {
      peerOf(caller, 'Only a device of this company exchanges the numbers lists.');
      const ours = await links.numbers.answer(caller, params);
      links.wasAsked(caller);
      return ours;
    },
    async 'sync.have'(params, caller) {
      await records.stamped();
      const peer = agreed(caller);
      const { seen, all, ...told } = asObject(params);
      records.settle();
      records.holes.comeAgain(caller);
      links.gossip.heard(peer, readHeldVersions(records, seen, peer), told);
      links.gossip.merge(peer, all);
      records.toDisk();
      return { seen: records.vector(), all: records.seen.all(), ...records.lastOf(peer), inOrder: true };
    },
    async 'sync.units'(params, caller) {
      const toldAll = links.hearing(caller);
      await hearCompanyFirst(services, agreed(caller));
      const answer = await records.apply(params, agreed(caller));
      if (asObject(params).seen !== undefined) toldAll();
      links.gossip.grew();
      return answer;
    },
    async 'sync.seen'(params, caller) {
      links.gossip.merge(agreed(caller), asObject(params).all);
      return { ok: true };
    },
    async 'sync.digest'(params, caller) {
      await records.stamped();
      const peer = agreed(caller);
      records.settle();
      return answerDigests(services, params, peer, bothKeepCompany(services, records.self(), peer));
    },
  };
}
