import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ask } from '../../../../tests/support/http-client.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import {
  admitColleague,
  admitOutsider,
  testServer,
  personToken as token,
} from '../../../../tests/support/test-server.ts';
import { fetchStoredFile } from '../../../sync/fetch-stored-file.ts';
import { colleagueFileView } from '../../../visibility/colleague-file-view.ts';

vi.mock('../../../sync/fetch-stored-file.ts');
vi.mock('../../../visibility/colleague-file-view.ts');

const [here, away, unknown] = ['a'.repeat(64), 'b'.repeat(64), 'c'.repeat(64)];

async function served(name = 'a.html', mime = 'text/html') {
  const folder = tempFolder();
  const path = (id: string) => join(folder, id);
  writeFileSync(path(here), '0123456789');
  const get = (id: string) => (id === unknown ? undefined : { id, name, mime, size: 10, createdAt: 1 });
  const company = await testCompany({ files: { get, path } });
  return { ...company, path, ...(await testServer(company.services)) };
}

test('a file is served whole or by one range', async () => {
  const { port } = await served();
  const ranges: [range: string | undefined, status: number, contentRange?: string, body?: string][] = [
    [undefined, 200, undefined, '0123456789'],
    ['bytes=5-', 206, 'bytes 5-9/10', '56789'],
    ['bytes=0-0', 206, 'bytes 0-0/10', '0'],
    ['bytes=8-99', 206, 'bytes 8-9/10', '89'],
    ['bytes=-3', 206, 'bytes 7-9/10', '789'],
    ...['bytes=-0', 'bytes=-', 'bytes=10-', 'bytes=3-2', 'bytes=0-1,3-4'].map((range): [string, number, string] => [
      range,
      416,
      'bytes */10',
    ]),
  ];
  for (const [range, status, contentRange, body = expect.stringContaining('Range not satisfiable.')] of ranges) {
    const answer = await ask(port, `/files/${here.toUpperCase()}?token=${token}`, { headers: range ? { range } : {} });
    expect([answer.status, answer.headers['content-range'], answer.body], range).toEqual([status, contentRange, body]);
  }
  expect((await ask(port, `/files/${here}`, { token, headers: { 'if-none-match': `"${here}"` } })).status).toBe(304);
});

test("a file's name and type cannot break out of their headers, and nothing in it runs", async () => {
  const { port } = await served(`ä"\r\n'${'x'.repeat(194)}😀`, 'text/html\r\nSet-Cookie: a');
  const { headers } = await ask(port, `/files/${here}?download=1`, { token });
  const rest = `${'x'.repeat(194)}_`;
  expect(headers['content-disposition']).toBe(
    `attachment; filename="____'${rest}"; filename*=UTF-8''%C3%A4___%27${rest}`,
  );
  expect(headers['content-type']).toBe('application/octet-stream');
  expect(headers['content-security-policy']).toMatch(/^default-src 'none'; .*; sandbox$/);
});

test('a colleague gets only files they see, an outside agent none, and missing bytes are asked of linked PCs', async () => {
  const { services, port, path, chat, mara } = await served();
  const refusal = async (id: string, given?: string) =>
    (await ask(port, `/files/${id}`, { token: given })).json.error?.message;
  const colleague = admitColleague(services, 'Max').token;
  expect(await refusal(here)).toBe('A valid token is required.');
  expect(await refusal(here, admitOutsider(services, chat([mara])).token)).toBe('A valid token is required.');
  expect(await refusal(unknown, token)).toBe('This file does not exist.');
  expect(await refusal(here, colleague)).toBe('This file does not exist.');
  vi.mocked(colleagueFileView).mockReturnValue({ name: 'mine.txt' });
  expect((await ask(port, `/files/${here}`, { token: colleague })).headers['content-disposition']).toContain(
    'inline; filename="mine.txt"',
  );

  expect(await refusal(away, token)).toBe('The stored file is missing.');
  vi.mocked(fetchStoredFile).mockImplementation(async (_, id) => writeFileSync(path(id), 'fetched') ?? true);
  expect((await ask(port, `/files/${away}`, { token })).body).toBe('fetched');
});
