import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { WebSocketServer } from 'ws';
import type { Device } from '../../../common/records/device.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { Services } from '../../services.ts';
import { socketWire } from '../link/link-wire.ts';

export interface Pc {
  services: Services;
  address: string;
  /** How often another PC dialled it. */
  dials(): number;
}

/** A runtime's services that other PCs in the same process can dial. */
export async function pc(name: string, given?: Services): Promise<Pc> {
  const services = given ?? (await testServices());
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  let dials = 0;
  server.on('connection', (socket) => {
    dials++;
    services.devices.accept(socketWire(socket)).catch(() => socket.close(4000, 'handshake failed'));
  });
  services.devices.updateSelf({ name, caps: { version: '1.2.3' } });
  onTestFinished(() => {
    services.devices.close();
    server.close();
  });
  return { services, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, dials: () => dials };
}

/** What pairing leaves at `at` about `other`. */
export function know(at: Pc, { services: { identity, pcs }, address }: Pc, more: Partial<Device> = {}): string {
  at.services.pcs.store.upsert({
    id: identity.deviceId,
    name: pcs.self()?.name ?? '',
    kind: 'pc',
    role: 'home',
    self: false,
    fingerprint: identity.fingerprint,
    publicKey: toBase64Url(identity.publicKey),
    caps: {},
    addresses: [address],
    status: 'offline',
    pairedAt: at.services.clock.now(),
    ...more,
  });
  return identity.deviceId;
}
