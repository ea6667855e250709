import type { Handler } from '../registrar.ts';
import { callingPhone, pcsForPhone } from './calling-phone.ts';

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
