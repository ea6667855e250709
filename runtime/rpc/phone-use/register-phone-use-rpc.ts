import { OstrelError } from '../../../common/errors.ts';
import { phoneMethods } from '../../../common/methods/phone.ts';
import { type PhonePc, phoneUseMethods } from '../../../common/methods/phone-use.ts';
import { isLinkablePhone } from '../../../common/records/device.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { type Handler, registrar } from '../registrar.ts';

/** An app attaches again whenever it has news. The phone goes once, with the connection. */
const attached = new WeakSet<AbortSignal>();

const mostPcs = 16;
const mostAddresses = 8;
const longestAddress = 200;

const attachPhone: Handler<'phoneUse.attach'> = ({ model, screen, ready }, context) => {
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

const logOfPhone: Handler<'phone.log'> = (entry, context) => {
  context.services.log.warn('phone log', { device: callingPhone(context), ...entry });
  return { ok: true };
};

const listPcsForPhone: Handler<'phone.pcs'> = (_, context) => {
  callingPhone(context);
  return { pcs: pcsForPhone(context.services) };
};

/** The phone hears the answer before anybody is told, since that ends its connection. */
const forgetPhone: Handler<'phone.forget'> = async (_, context) => {
  const { services, extras, replyNow } = context;
  const deviceId = callingPhone(context);
  await services.pwa.revoke(deviceId, () => replyNow?.({ ok: true }));
  // This PC lets it in no more; the others go by the company's word.
  await guardedAsync(services.log, 'a forgotten phone is still in the company', () =>
    removeDevices(services, extras.network.island, [deviceId]),
  );
  return { ok: true };
};

const listInterfaceFiles: Handler<'phone.ui'> = async (_, context) => {
  const files = await interfaceOf(context)
    .list()
    .catch(() => {
      throw new OstrelError('unavailable', 'The interface folder is changing; ask again.');
    });
  return { files };
};

const readInterfacePiece: Handler<'phone.uiPiece'> = async ({ path, offset }, context) => {
  const piece = await interfaceOf(context).piece(path, offset);
  if (!piece) throw new OstrelError('not_found', 'No such interface file.', { details: { path } });
  return piece;
};

export const registerPhoneUseRpc = registrar(phoneUseMethods, {
  'phoneUse.attach': { agent: 'person', secure: true, run: attachPhone },
});

export const registerPhoneRpc = registrar(phoneMethods, {
  'phone.log': { agent: 'person', secure: true, run: logOfPhone },
  'phone.pcs': { agent: 'person', secure: true, run: listPcsForPhone },
  'phone.forget': { agent: 'person', secure: true, run: forgetPhone },
  'phone.ui': { agent: 'open', colleague: 'member', run: listInterfaceFiles },
  'phone.uiPiece': { agent: 'open', colleague: 'member', run: readInterfacePiece },
});

function interfaceOf({ scope, extras }: RpcContext) {
  if (scope.kind === 'external')
    throw new OstrelError('forbidden', 'Only a device of the company reads the interface files.');
  return extras.ui;
}

/** The device id of the phone whose app calls. */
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
