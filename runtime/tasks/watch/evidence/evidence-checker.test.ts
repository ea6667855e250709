import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import type { Evidence } from '../../../../common/records/task.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { EvidenceChecker } from './evidence-checker.ts';

type Case = [target: string, ok: boolean | undefined, says: string];

async function expectFindings(checker: EvidenceChecker, cases: Case[], options = {}) {
  for (const [target, ok, says] of cases) {
    const [found] = await checker.check([{ kind: 'file', label: 'Proof', ref: target }], options);
    expect([found?.ok, found?.line]).toEqual([ok, `${says}: ${target}`]);
  }
}

test('files', async () => {
  const workspace = tempFolder();
  mkdirSync(join(workspace, 'src'));
  writeFileSync(join(workspace, 'src/app.c'), 'x'.repeat(1536));
  writeFileSync(join(workspace, 'empty'), '');
  const elsewhere = "file and its folder not found on this PC (maybe another PC's)";
  const cases: Case[] = [
    ['src/app.c:42:7', true, 'file exists (1.5 KB)'],
    ['src/app.c#L3-L9', true, 'file exists (1.5 KB)'],
    [pathToFileURL(workspace).href, true, 'folder exists'],
    ['./empty', false, 'file is empty'],
    [join(workspace, 'gone'), false, 'file missing'],
    [join(workspace, 'gone/too'), undefined, elsewhere],
    ['Q:\\Work\\report.pdf', undefined, elsewhere],
    ['src/gone.c', undefined, 'file not found in the workspace (may be elsewhere)'],
    ['file:///a%2Fb', undefined, 'file not checked (not a usable file URL)'],
  ];
  await expectFindings(new EvidenceChecker(), cases, { workspace });
  await expectFindings(new EvidenceChecker(), [['src/app.c', undefined, 'file not checked (relative path)']]);

  const stat = async (path: string) => (path === 'C:\\a\\b' ? { size: 3, isDirectory: () => false } : undefined);
  await expectFindings(new EvidenceChecker({ platform: 'win32', stat }), [['/c/a/b', true, 'file exists (3 B)']]);
});

test('links', async () => {
  const server = createServer(({ url }, response) => {
    if (url === '/endless') response.write('…');
    else if (url !== '/silent') response.writeHead(Number(url?.slice(1)), { location: '/200' }).end();
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const checker = new EvidenceChecker();
  await expectFindings(checker, [
    [`${site}/302`, true, 'link answers (HTTP 200)'],
    [`${site}/403`, true, 'link answers (HTTP 403)'],
    [`${site}/endless`, true, 'link answers (HTTP 200)'],
    [`${site}/410`, false, 'link does not exist (HTTP 410)'],
    [`${site}/503`, undefined, 'link not checked (server error HTTP 503)'],
    ['http://127.0.0.1:1/', undefined, 'link not checked (network error)'],
  ]);
  const signal = AbortSignal.timeout(20);
  await expectFindings(checker, [[`${site}/silent`, undefined, 'link not checked (timed out)']], { signal });

  await expectFindings(new EvidenceChecker({ fetch: async () => new Response('', { status: 404 }) }), [
    [
      'https://gist.github.com/a',
      undefined,
      'link not checked (HTTP 404 – this host answers so for private pages too)',
    ],
    ['https://notgithub.com/a', false, 'link does not exist (HTTP 404)'],
  ]);
});

test('at most eight targets are looked at, each once, and no word that only might be a path', async () => {
  const links = Array.from({ length: 10 }, (_, n) => `https://a.test/${n}`);
  const items: Evidence[] = [
    { kind: 'note', label: '/etc/passwd' },
    { kind: 'file', label: 'report.pdf' },
    ...[links[0]!, ...links].map((label) => ({ kind: 'note' as const, label })),
  ];
  const found = await new EvidenceChecker({ fetch: async () => new Response() }).check(items);
  expect(found.map(({ target }) => target)).toEqual(links.slice(0, 8));
});
