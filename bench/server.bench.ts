import { once } from 'node:events';
import { Agent, type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { report, timeOf } from './measure.ts';
import { withBareServer, withRuntime } from './with-runtime.ts';

const calls = 10_000;
/** The runtime takes 600 calls a minute from one address, so they come from many addresses of loopback. */
const callsPerAddress = 500;
const body = JSON.stringify({ id: 1, method: 'settings.get' });

const bareServer = `
  const [answer, headers] = JSON.parse(process.argv[1]);
  const server = require('node:http').createServer((request, response) =>
    request.resume().on('end', () => response.writeHead(200, headers).end(answer)));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

export function run(): Promise<void> {
  return withRuntime(async ({ port, token }) => {
    const sample = await post(port, token, new Agent());
    const { connection: _, date: __, ...headers } = sample.headers;
    await withBareServer([bareServer, JSON.stringify([await text(sample), headers])], async (bare) => {
      for (const atOnce of [1, 10]) {
        report(
          'calls/s',
          { label: `10,000 calls over /rpc, ${atOnce} at a time`, value: await callsASecond(port, token, atOnce) },
          { label: 'bare node:http', value: await callsASecond(bare.port, token, atOnce) },
        );
      }
    });
  });
}

async function callsASecond(port: number, token: string, atOnce: number): Promise<number> {
  const addresses = Array.from({ length: calls / callsPerAddress }, (_, n) => `127.0.${atOnce}.${n + 1}`);
  const caller = async () => {
    for (let localAddress = addresses.pop(); localAddress; localAddress = addresses.pop()) {
      const agent = new Agent({ keepAlive: true, localAddress });
      for (let n = 0; n < callsPerAddress; n++) await text(await post(port, token, agent));
      agent.destroy();
    }
  };
  return (calls * 1000) / (await timeOf(() => Promise.all(Array.from({ length: atOnce }, caller))));
}

async function post(port: number, token: string, agent: Agent): Promise<IncomingMessage> {
  const headers = { authorization: `Bearer ${token}` };
  const asked = request({ host: '127.0.0.1', port, path: '/rpc', method: 'POST', headers, agent }).end(body);
  const [response] = await once(asked, 'response');
  if (response.statusCode !== 200) throw new Error(`The server answered ${response.statusCode}.`);
  return response;
}
