import { execFile } from 'node:child_process';
import { asObject, tryParseJson } from '../../../common/json.ts';
import type { Environment } from '../../outside/addresses.ts';

const timeoutMs = 3000;
const maxOutputBytes = 256 * 1024;

/** What Tailscale publishes for this PC under https; nothing when the program is missing or fails. */
export function readServeStatus(env: Environment): Promise<string | undefined> {
  return new Promise((resolve) => {
    const options = { env, timeout: timeoutMs, killSignal: 'SIGKILL', maxBuffer: maxOutputBytes } as const;
    execFile('tailscale', ['serve', 'status', '--json'], { ...options, windowsHide: true }, (error, output) =>
      resolve(error ? undefined : output),
    );
  });
}

/** The https addresses that lead to the given port of this PC. */
export function tailscaleServeUrls(status: string | undefined, port: number): string[] {
  const { Web, TCP } = asObject(tryParseJson(status ?? ''));
  return Object.entries(asObject(Web)).flatMap(([name, entry]) => {
    const [, host = '', served = ''] = /^([a-z\d.-]+):(\d{1,5})$/i.exec(name) ?? [];
    const root = asObject(asObject(asObject(entry).Handlers)['/']);
    const isSecure = asObject(asObject(TCP)[served]).HTTPS === true;
    if (!host || !isSecure || localProxyPort(root.Proxy) !== port) return [];
    return `https://${host.toLowerCase()}${served === '443' ? '' : `:${served}`}`;
  });
}

function localProxyPort(target: unknown): number | undefined {
  const local = /^(?:http:\/\/)?(?:127\.0\.0\.1|localhost|\[::1\])?:?(\d{1,5})\/?$/i;
  const port = typeof target === 'string' ? local.exec(target.trim())?.[1] : undefined;
  return port === undefined ? undefined : Number(port);
}
