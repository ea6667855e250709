import { OstrelError } from '../../../common/errors.ts';
import type { PhonePc } from '../../../common/methods/phone-use.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import { isLinkablePhone } from '../../devices/phones/linkable-phone.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';

const mostPcs = 16;
const mostAddresses = 8;
const longestAddress = 200;

/** The device id of the phone whose app calls. */
export function callingPhone({ scope, services }: RpcContext): string {
  const isPhone = scope.kind === 'device' && scope.secure && isLinkablePhone(services.pcs.store.get(scope.deviceId));
  if (!isPhone) throw new OstrelError('forbidden', 'Only the phone app itself attaches for phone use.');
  return scope.deviceId;
}

/** Those whose keys and addresses the owner's phone keeps. */
export function pcsForPhone({ pcs }: Pick<Services, 'pcs'>): PhonePc[] {
  const self = pcs.self();
  return [...(self ? [self] : []), ...pcs.own()]
    .flatMap(({ id, name, publicKey, addresses }) => {
      if (!publicKey) return [];
      const reached = [...new Set(addresses.filter(isPlainAddress))].slice(0, mostAddresses);
      const fingerprint = sha256Hex(fromBase64Url(publicKey));
      return { deviceId: id, name, fingerprint, publicKey, ...(reached.length > 0 && { addresses: reached }) };
    })
    .slice(0, mostPcs);
}

function isPlainAddress(address: string): boolean {
  const url = address.length <= longestAddress ? tryParseUrl(address) : undefined;
  return url !== undefined && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}
