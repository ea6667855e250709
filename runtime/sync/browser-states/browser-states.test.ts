import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { FakeHost } from '../../../fakes/fake-host.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { agentBrowsers, webSites } from '../../browser/browser.test-support.ts';
import { BrowserStates } from './browser-states.ts';

const agentId = 'ag_mara';

/** Shows whether it knows the visitor, by a cookie that ends with the browser and by what it stored there. */
const page = `<title></title><script>
  const word = location.search.slice(1);
  if (word === 'out') { document.cookie = 'user=; max-age=0'; localStorage.clear(); }
  else if (word) { document.cookie = 'user=' + word; localStorage.setItem('token', word); }
  document.title = [document.cookie || 'no cookie', localStorage.getItem('token') || 'no token'].join(', ');
</script>`;

function pc(name: string, other: string) {
  const { manager, data } = agentBrowsers();
  const host = new FakeHost({ dataDir: data, resourcesDir: data });
  const log = memoryLog();
  const org = { get: () => ({ id: agentId }) };
  const pcs = { self: () => ({ id: name }), own: () => [{ id: other }] };
  const states = new BrowserStates({ org, pcs, paths: { data }, host, log } as never);
  manager.keepProfiles(states);
  const titleAt = async (url: string) => (await manager.open(agentId, { url })).title;
  /** As the other PC fetches it. */
  const text = async () =>
    (await states.files.text(agentId, states.files.record(agentId).waiting ? 'waiting' : 'base')) ?? '';
  return { manager, data, states, log, titleAt, text };
}

test('an agent’s sign-ins and sign-outs go with it to the browser of another PC', async () => {
  const { at } = await webSites(() => page);
  const [home, laptop] = [pc('home', 'laptop'), pc('laptop', 'home')];
  const [shop, mail] = [at('1'), at('2')];
  await home.titleAt(`${shop}?sam-in-shop`);
  await home.titleAt(`${mail}?sam-in-mail`);
  await home.manager.close(agentId);

  await laptop.states.take(agentId, await home.text());
  expect([await laptop.titleAt(shop), await laptop.titleAt(mail)]).toEqual([
    'user=sam-in-shop, sam-in-shop',
    'user=sam-in-mail, sam-in-mail',
  ]);
  await laptop.titleAt(`${shop}?out`);
  await laptop.manager.close(agentId);

  await home.states.take(agentId, await laptop.text());
  expect([await home.titleAt(shop), await home.titleAt(mail)]).toEqual([
    'no cookie, no token',
    'user=sam-in-mail, sam-in-mail',
  ]);
  expect(home.log.problems()).toEqual([]);
  const profile = join(home.data, 'browser-profiles', agentId);
  const kept = readdirSync(profile).filter((name) => name.includes('-state.'));
  expect(kept.length).toBeGreaterThan(1);
  for (const name of kept) expect(readFileSync(join(profile, name)).includes('sam-in')).toBe(false);
}, 120_000);
