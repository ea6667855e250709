import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { ownBrowser, webSites } from '../../browser/browser.test-support.ts';
import { serveFilePiece } from '../files/pieces/file-piece-servers.ts';
import { type TestPc, twoPcs } from '../kinds/two-pcs.test-support.ts';

/** Shows whether it knows the visitor, by a cookie that ends with the browser and by what it stored there. */
const page = `<title></title><script>
  const word = location.search.slice(1);
  if (word === 'out') { document.cookie = 'user=; max-age=0'; localStorage.clear(); }
  else if (word) { document.cookie = 'user=' + word; localStorage.setItem('token', word); }
  document.title = [document.cookie || 'no cookie', localStorage.getItem('token') || 'no token'].join(', ');
</script>`;

/** The PC fetches files from the other one as over a link. */
function fetchesFrom(pc: TestPc, other: TestPc): void {
  pc.devices.call = (async (_: string, method: string, params: object) => {
    expect(method).toBe('sync.file');
    return serveFilePiece(other, { ...params }, pc.pcs.self()?.id ?? '');
  }) as never;
}

test('an agent’s sign-ins and sign-outs go with it to the browser of another PC', async () => {
  const { at } = await webSites(() => page);
  const { home, laptop, meet } = await twoPcs();
  fetchesFrom(home, laptop);
  fetchesFrom(laptop, home);
  const { id: agentId } = home.agents.create({ name: 'Mara', createdBy: humanId });
  expect(await meet()).toEqual([]);
  const titleAt = async ({ browsers }: TestPc, url: string) =>
    (await browsers.open(ownBrowser(agentId), { url })).title;
  const [shop, mail] = [at('1'), at('2')];
  await titleAt(home, `${shop}?sam-in-shop`);
  await titleAt(home, `${mail}?sam-in-mail`);
  await home.browsers.close(agentId);

  expect(await meet()).toEqual([]);
  expect([await titleAt(laptop, shop), await titleAt(laptop, mail)]).toEqual([
    'user=sam-in-shop, sam-in-shop',
    'user=sam-in-mail, sam-in-mail',
  ]);
  await titleAt(laptop, `${shop}?out`);
  await laptop.browsers.close(agentId);

  await meet();
  expect([await titleAt(home, shop), await titleAt(home, mail)]).toEqual([
    'no cookie, no token',
    'user=sam-in-mail, sam-in-mail',
  ]);
  const profile = join(home.paths.data, 'browser-profiles', agentId);
  const kept = readdirSync(profile).filter((name) => name.includes('-state.'));
  expect(kept.length).toBeGreaterThan(1);
  for (const name of kept) expect(readFileSync(join(profile, name)).includes('sam-in')).toBe(false);
}, 120_000);
