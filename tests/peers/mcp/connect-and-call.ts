// The client that the conformance suite starts: connects to the address it is given, signs in when the app asks for
// it, and calls every tool. The person's browser agrees to everything.
import { systemClock } from '../../../common/time/clock.ts';
import { McpClient } from '../../../runtime/connectors/mcp/client/mcp-client.ts';
import { McpHttpTransport } from '../../../runtime/connectors/mcp/http/http-transport.ts';
import { McpAuthRequired } from '../../../runtime/connectors/mcp/mcp-errors.ts';
import { createAppSignIn } from '../../../runtime/connectors/sign-in/app-sign-in.ts';
import { AppsKv } from '../../../runtime/connectors/sign-in/apps-kv.ts';
import { streamFetch } from '../../../runtime/net/outgoing/stream-fetch.ts';
import type { SecretVault } from '../../../runtime/security/secrets/secret-vault.ts';
import type { KvStore } from '../../../runtime/storage/kv-store.ts';

const maxSignIns = 3;
const appId = 'app';
const url = process.argv.at(-1) ?? '';

const values = new Map<string, string>();
const secrets = {
  save: async ({ id = crypto.randomUUID(), value = '' }) => ({ id: values.set(id, value) && id }),
  use: async (id: string) => values.get(id) ?? Promise.reject(new Error('No such secret')),
  useIfThere: async (id: string) => values.get(id),
  remove: (id: string) => void values.delete(id),
  maskHeldToken() {},
} as unknown as SecretVault;
const rows = new Map<string, unknown>();
const kv = {
  get: (_: string, key: string) => rows.get(key),
  set: (_: string, key: string, value: unknown) => void rows.set(key, value),
  delete: (_: string, key: string) => rows.delete(key),
  list: (_: string, prefix: string) =>
    [...rows].filter(([key]) => key.startsWith(prefix)).map(([key, value]) => ({ key, value })),
} as unknown as KvStore;

const signIn = createAppSignIn({
  secrets,
  kv: new AppsKv(kv, systemClock),
  clock: systemClock,
  fetch: streamFetch,
  clientName: 'Tamsel',
  clientMetadataUrl: 'https://conformance-test.local/client-metadata.json',
});

async function callEverything(): Promise<void> {
  const client = new McpClient({ clientInfo: { name: 'ostrel', version: 'dev' } });
  const target = { url, headers: () => signIn.authHeaders(appId, url) };
  client.attach(new McpHttpTransport(target, { fetch: streamFetch, incoming: client.incoming }));
  try {
    await client.open();
    for (const { name } of await client.listTools()) {
      console.log(name, JSON.stringify(await client.callTool(name, { a: 1, b: 2 })));
    }
  } finally {
    await client.close();
  }
}

// The runtime's own timers would not keep this process alive.
const alive = setInterval(() => {}, 1000);
for (let signIns = 0; ; signIns++) {
  try {
    await callEverything();
    break;
  } catch (challenge) {
    if (!(challenge instanceof McpAuthRequired) || signIns === maxSignIns) throw challenge;
    const { authUrl, done } = await signIn.begin({ appId, appName: 'App', challenge, resourceUrl: url });
    await fetch(authUrl);
    await done;
  }
}
clearInterval(alive);
