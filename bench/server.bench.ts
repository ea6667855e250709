import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { Agent, type IncomingMessage, request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { RuntimeProcess } from '../tests/support/runtime-process.ts';
import { report, timeOf } from './measure.ts';

const calls = 10_000;
/** The runtime takes 600 calls a minute from one address, so they come from many addresses of loopback. */
const callsPerAddress = 500;
const body = JSON.stringify({ id: 1, method: 'settings.get' });

const bareServer = `
  const [answer, headers] = JSON.parse(process.argv[1]);
  const server = require('node:http').createServer((request, response) =>
    request.resume().on('end', () => response.writeHead(200, headers).end(answer)));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

export async function run(): Promise<void> {
  const data = mkdtempSync(join(tmpdir(), 'tamsel-bench-'));
  const runtime = await RuntimeProcess.start({ data });
  const sample = await post(runtime.port, runtime.token, new Agent());
  const { connection: _, date: __, ...headers } = sample.headers;
  const bare = spawn(process.execPath, ['-e', bareServer, JSON.stringify([await text(sample), headers])]);
  try {
    const barePort = Number(await once(bare.stdout, 'data'));
    for (const atOnce of [1, 10]) {
      const ours = await callsASecond(runtime.port, runtime.token, atOnce);
      const baseline = await callsASecond(barePort, runtime.token, atOnce);
      report(
        'calls/s',
        { label: `10,000 calls over /rpc, ${atOnce} at a time`, value: ours },
        { label: 'bare node:http', value: baseline },
      );
    }
  } finally {
    bare.kill();
    await runtime.stop();
    rmSync(data, { recursive: true, force: true });
  }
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
