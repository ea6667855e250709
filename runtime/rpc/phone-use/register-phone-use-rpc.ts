import { OstrelError } from '../../../common/errors.ts';
import { phoneMethods } from '../../../common/methods/phone.ts';
import { phoneUseMethods } from '../../../common/methods/phone-use.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { type Handler, registrar } from '../registrar.ts';
import { callingPhone, pcsForPhone } from './calling-phone.ts';

/** An app attaches again whenever it has news. The phone goes once, with the connection. */
const attached = new WeakSet<AbortSignal>();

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
