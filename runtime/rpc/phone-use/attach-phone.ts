import { OstrelError } from '../../../common/errors.ts';
import type { PhonePc } from '../../../common/methods/phone-use.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { isLinkablePhone } from '../../devices/phones/linkable-phone.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { fromBase64Url, sha256Hex } from '../../storage/devices/encodings.ts';
import type { Handler } from '../registrar.ts';

const mostPcs = 16;
const mostAddresses = 8;
const longestAddress = 200;

/** An app attaches again whenever it has news. The phone goes once, with the connection. */
const attached = new WeakSet<AbortSignal>();

export const attachPhone: Handler<'phoneUse.attach'> = ({ model, screen, ready }, context) => {
  const { services, signal } = context;
  const deviceId = callingPhone(context);
  const { bus } = services;
  const news = { ...(model && { model }), ...(screen && { screen }), ...(typeof ready === 'boolean' && { ready }) };
  signal.throwIfAborted();
  bus.emit('phoneUse.attached', { deviceId, on: true, again: attached.has(signal), ...news });
  if (!attached.has(signal)) {
    attached.add(signal);
    signal.addEventListener('abort', () => bus.emit('phoneUse.attached', { deviceId, on: false }), { once: true });
  }
  return { pcs: pcsForPhone(services) };
};

function callingPhone({ scope, services }: RpcContext): string {
  const isPhone = scope.kind === 'device' && scope.secure && isLinkablePhone(services.pcs.store.get(scope.deviceId));
  if (!isPhone) throw new OstrelError('forbidden', 'Only the phone app itself attaches for phone use.');
  return scope.deviceId;
}

/** Those whose keys and addresses the owner's phone keeps. */
function pcsForPhone({ pcs }: Pick<Services, 'pcs'>): PhonePc[] {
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
