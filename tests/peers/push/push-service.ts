import { spawn } from 'node:child_process';
import { onTestFinished } from 'vitest';
import { freePort } from '../../support/free-port.ts';
import { installed } from '../installed.ts';

/** A push service that opens what it is sent, and refuses what the subscribed key has not signed. */
export async function startPushService() {
  const port = await freePort();
  const url = `http://localhost:${port}`;
  const server = spawn(process.execPath, [installed('web-push-testing/src/bin/server.js'), String(port)], {
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  onTestFinished(() => void server.kill());
  await new Promise((resolve) => server.stdout.once('data', resolve));
  const ask = async (path: string, params = {}) => {
    const headers = { 'content-type': 'application/json' };
    const response = await fetch(url + path, { method: 'POST', headers, body: JSON.stringify(params) });
    const text = await response.text();
    return text.startsWith('{') ? JSON.parse(text).data : text;
  };
  return {
    url,
    /** As a browser would, but for the endpoint: it is at a server that is not there. */
    async subscribe(applicationServerKey?: string) {
      const { clientHash, keys } = await ask('/subscribe', { userVisibleOnly: 'true', applicationServerKey });
      const subscription = { endpoint: `https://push.example.org/notify/${clientHash}`, keys };
      return {
        subscription,
        messages: async (): Promise<string[]> => (await ask('/get-notifications', { clientHash })).messages,
        expire: () => ask(`/expire-subscription/${clientHash}`),
      };
    },
  };
}
