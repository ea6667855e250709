import { OstrelError } from '../../../common/errors.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Handler } from '../registrar.ts';
import { callingPhone, pcsForPhone } from './calling-phone.ts';

export const logOfPhone: Handler<'phone.log'> = (entry, context) => {
  context.services.log.warn('phone log', { device: callingPhone(context), ...entry });
  return { ok: true };
};

export const listPcsForPhone: Handler<'phone.pcs'> = (_, context) => {
  callingPhone(context);
  return { pcs: pcsForPhone(context.services) };
};

/** The phone hears the answer before anybody is told, since that ends its connection. */
export const forgetPhone: Handler<'phone.forget'> = async (_, context) => {
  const { services, extras, replyNow } = context;
  const deviceId = callingPhone(context);
  await services.pwa.revoke(deviceId, () => replyNow?.({ ok: true }));
  // This PC lets it in no more; the others go by the company's word.
  await guardedAsync(services.log, 'a forgotten phone is still in the company', () =>
    removeDevices(services, extras.network.island, [deviceId]),
  );
  return { ok: true };
};

export const listInterfaceFiles: Handler<'phone.ui'> = async (_, context) => {
  const files = await interfaceOf(context)
    .list()
    .catch(() => {
      throw new OstrelError('unavailable', 'The interface folder is changing; ask again.');
    });
  return { files };
};

export const readInterfacePiece: Handler<'phone.uiPiece'> = async ({ path, offset }, context) => {
  const piece = await interfaceOf(context).piece(path, offset);
  if (!piece) throw new OstrelError('not_found', 'No such interface file.', { details: { path } });
  return piece;
};

function interfaceOf({ scope, extras }: RpcContext) {
  if (scope.kind === 'external')
    throw new OstrelError('forbidden', 'Only a device of the company reads the interface files.');
  return extras.ui;
}
