import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { PersonRole } from '../../common/records/person.ts';
import { connectExternalAgent } from '../../runtime/org/external/connect-external-agent.ts';
import { buildRpcRegistry } from '../../runtime/rpc/registrars.ts';
import { HttpServer, type HttpServerOptions } from '../../runtime/server/http/http-server.ts';
import { StaticUi } from '../../runtime/server/http/static/static-ui.ts';
import type { RpcExtras } from '../../runtime/server/rpc/rpc-extras.ts';
import { RpcHub } from '../../runtime/server/rpc/rpc-hub.ts';
import type { Services } from '../../runtime/services.ts';
import { addBrowserDevice } from '../../runtime/storage/devices/add-browser-device.ts';
import { DeviceTokens } from '../../runtime/storage/devices/device-tokens.ts';
import { RpcClient } from './rpc-client.ts';
import { tempFolder } from './temp-folder.ts';

export const personToken = 'otl_the-token-of-the-person';
export const launchToken = 'otl_the-token-of-the-launch';

/** The real hub and HTTP server over a test's services, on loopback. A test may add methods to `registry`. */
export async function testServer(services: Services, options: Partial<HttpServerOptions> = {}) {
  const registry = buildRpcRegistry();
  const rpc = new RpcHub(services, {} as RpcExtras, registry);
  const ui = new StaticUi(join(tempFolder(), 'ui'), services.paths.data);
  const bind = () => ({ host: '127.0.0.1', port: 0 });
  const http = new HttpServer({
    services,
    rpc,
    ui,
    launchToken,
    personToken,
    bind,
    peerMode: () => 'off',
    pairing: {} as HttpServerOptions['pairing'],
    ...options,
  });
  onTestFinished(async () => {
    rpc.close();
    await http.close();
  });
  const { port } = await http.listen();
  const connect = (token = personToken, hello = {}, via = port) => RpcClient.connect(via, { token, ...hello });
  return { registry, rpc, ui, http, port, connect };
}

export function pairPhone({ db, clock }: Services, deviceId = 'dev_phone001'): string {
  addBrowserDevice(db, { deviceId, name: 'Phone', at: clock.now() });
  return new DeviceTokens(db, clock).issueDevice(deviceId);
}

export function admitColleague({ people }: Services, name: string, role: PersonRole = 'member') {
  const personId = people.save({ name, role }).id;
  return { personId, ...people.tokens.issue(personId, 'Laptop') };
}

export function admitOutsider(services: Services, conversationId: string, { name = 'Bot', sendOnly = false } = {}) {
  return connectExternalAgent(services, { conversationId, name, sendOnly });
}
