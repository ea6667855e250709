import { writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../tests/support/manual-clock.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { PwaService } from './pwa-service.ts';
import { WebAppUrls } from './web-app-urls.ts';

const handlers = (target: string) => ({ Handlers: { '/': { Proxy: target } } });

/** A PATH on which `tailscale` answers with this. */
function tailscale(status: object): string {
  const folder = tempFolder();
  const script = `#!/bin/sh\n[ "$*" = "serve status --json" ] && cat '${join(folder, 'status.json')}'\n`;
  writeFileSync(join(folder, 'tailscale'), script, { mode: 0o755 });
  writeFileSync(join(folder, 'status.json'), JSON.stringify(status));
  return [folder, '/usr/bin', '/bin'].join(delimiter);
}

test('only what Tailscale serves over https from this port is an address of the web app', async () => {
  const PATH = tailscale({
    TCP: { 443: { HTTPS: true }, 8443: { HTTPS: true }, 80: { HTTP: true }, 10000: { HTTPS: true } },
    Web: {
      'PC.tail1.ts.net:443': handlers('http://127.0.0.1:47811'),
      'pc.tail1.ts.net:8443': handlers('localhost:47811/'),
      'pc.tail1.ts.net:80': handlers('http://127.0.0.1:47811'),
      'pc.tail1.ts.net:10000': handlers('http://127.0.0.1:47812'),
      'evil.example/#:443': handlers('http://127.0.0.1:47811'),
      'other.tail1.ts.net:443': handlers('http://192.168.0.2:47811'),
    },
  });
  const urls = new WebAppUrls({ clock: new ManualClock(), env: { PATH }, port: () => 47811, bind: () => 'localhost' });
  const expected = ['https://pc.tail1.ts.net', 'https://pc.tail1.ts.net:8443', 'http://localhost:47811'];
  expect(await urls.fresh()).toEqual(expected);
});

test('the pages open to the local network only when no other device reaches them yet', async () => {
  const served = { TCP: { 443: { HTTPS: true } }, Web: { 'pc.ts.net:443': handlers('http://127.0.0.1:47811') } };
  for (const [status, bind] of [
    [served, 'localhost'],
    [{}, 'lan'],
  ] as const) {
    const services = await testServices({}, { PATH: tailscale(status) });
    const pwa = new PwaService(services, () => 47811);
    await pwa.enable(false, undefined);
    expect(services.settings.get().pwa).toEqual({ enabled: true, bind: 'localhost' });
    expect((await pwa.enable(true, undefined)).secure).toBe(status === served);
    expect(pwa.secureUrl).toBe(status === served ? 'https://pc.ts.net' : undefined);
    expect(services.settings.get().pwa.bind).toBe(bind);
  }
});
