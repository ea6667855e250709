import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { freePort } from '../../support/free-port.ts';

/** Debian's. The tests start one of their own, never the machine's. */
const program = '/usr/bin/radicale';

const login = { user: 'dana@example.org', password: 'app-pass wört:7' };

export interface Radicale {
  url: string;
  login: typeof login;
  /** Makes a calendar, and gives its path. */
  addCalendar(name: string, displayName?: string): Promise<string>;
  /** A request of the person's other calendar app. */
  send(method: string, path: string, body?: string, headers?: Record<string, string>): Promise<Response>;
  /** The texts of a calendar's objects, as the server holds them. */
  objects(calendar: string): Promise<string[]>;
  stop(): Promise<void>;
}

export async function startRadicale(): Promise<Radicale> {
  const folder = mkdtempSync(join(tmpdir(), 'tamsel-radicale-'));
  const port = await freePort();
  mkdirSync(join(folder, 'data'));
  writeFileSync(join(folder, 'users'), `${login.user}:${login.password}\n`);
  writeFileSync(
    join(folder, 'config'),
    `[server]
hosts = 127.0.0.1:${port}
[auth]
type = htpasswd
htpasswd_filename = ${folder}/users
htpasswd_encryption = plain
delay = 0
[storage]
filesystem_folder = ${folder}/data
[web]
type = none
`,
  );
  const server = spawn(program, ['--config', join(folder, 'config')], {
    cwd: folder,
    env: { PATH: '/usr/bin:/bin', HOME: folder },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let said = '';
  server.stderr.on('data', (data) => (said += data));
  const exited = new Promise<void>((resolve) => server.once('exit', () => resolve()));

  const url = `http://127.0.0.1:${port}`;
  const authorization = `Basic ${Buffer.from(`${login.user}:${login.password}`).toString('base64')}`;
  const send = (method: string, path: string, body?: string, headers = {}) =>
    fetch(url + path, { method, body, headers: { authorization, ...headers } });
  for (let tries = 0; !(await send('OPTIONS', '/').catch(() => undefined)); tries++) {
    if (tries > 200 || server.exitCode !== null) throw new Error(`Radicale did not start: ${said}`);
    await sleep(50);
  }
  return {
    url,
    login,
    send,
    async addCalendar(name, displayName = name) {
      const path = `/${encodeURIComponent(login.user)}/${name}/`;
      const made = await send('MKCALENDAR', path, calendarProperties(displayName));
      if (!made.ok) throw new Error(`No calendar made: HTTP ${made.status}`);
      return path;
    },
    async objects(calendar) {
      const listed = await send('PROPFIND', calendar, undefined, { depth: '1' });
      const paths = Array.from((await listed.text()).matchAll(/<href>([^<]+\.ics)<\/href>/g), ([, path]) =>
        String(path),
      );
      return Promise.all(paths.map(async (path) => (await send('GET', path)).text()));
    },
    async stop() {
      server.kill();
      await exited;
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

function calendarProperties(displayName: string): string {
  return `<?xml version="1.0" encoding="utf-8"?>
<c:mkcalendar xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"><d:set><d:prop>
<d:displayname>${displayName}</d:displayname>
<c:supported-calendar-component-set><c:comp name="VEVENT"/></c:supported-calendar-component-set>
</d:prop></d:set></c:mkcalendar>`;
}
