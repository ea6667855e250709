import { modelFetch } from '../net/outgoing/model-fetch.ts';
import type { Services } from '../services.ts';
import { ConnectorsService } from './connectors-service.ts';
import { lookupMailServers } from './mail/discovery/lookup-mail-servers.ts';
import { NewMailWake } from './mail/watch/new-mail-wake.ts';
import { connectConnector } from './pool/connect-connector.ts';
import { createAppSignIn } from './sign-in/app-sign-in.ts';
import { AppsKv } from './sign-in/apps-kv.ts';

/** Starts the connected apps: those whose tools are known from last time are there at once. */
export function buildApps(services: Services, { version }: { version: string }): ConnectorsService {
  const { clock, secrets, supervisor, outside } = services;
  const kv = new AppsKv(services.kv, clock);
  const fetch = modelFetch(outside);
  const means = {
    clientInfo: { name: 'ostrel', version: version || 'dev' },
    fetch,
    supervisor,
    env: outside.env,
  };
  const wake = new NewMailWake({ services, connected: (id) => apps.connectedMailbox(id) });
  const apps: ConnectorsService = new ConnectorsService({
    services,
    kv,
    signIn: createAppSignIn({
      secrets,
      kv,
      clock,
      fetch,
      clientName: 'Tamsel',
      clientMetadataUrl: outside.addresses.clientMetadata,
    }),
    connect: (target, lifetime) => connectConnector(target, means, lifetime),
    lookup: (address) => lookupMailServers(address, outside),
    wake,
  });
  apps.start();
  return apps;
}
