import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect } from 'vitest';
import { mebibyte } from '../../../common/sizes.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { chatWith, linesIn, say, soon } from './company-calls.ts';
import { Lab, onHosts } from './lab.ts';
import { joinCompany, otherPc, setUp } from './two-homes.ts';

// With how long each line takes: FILE_MB=300 npx vitest run --project peers tests/peers/network/large-files
const megabytes = Number(process.env.FILE_MB ?? 60);
const line = 'tc qdisc add dev eth0 root tbf rate 20mbit burst 64kb latency 300ms';
const films = ['one', 'two', 'three', 'four'];

onHosts('people on two PCs go on talking while a project’s large files go over a slow line', async () => {
  const lab = new Lab();
  const projects = tempFolder();
  const folders = { home: tempFolder(), laptop: tempFolder() };
  const launch = (host: 'home' | 'laptop') => lab.launch(host, { mount: { folder: folders[host], at: projects } });
  const [home, laptop] = await Promise.all([launch('home'), launch('laptop')]);
  await setUp(home, 'Dana');
  await joinCompany(laptop, home, 'myId');
  await expect.poll(async () => (await otherPc(home))?.status).toBe('online');
  mkdirSync(join(folders.home, 'films'));
  const { id } = await home.call('agents.create', { name: 'Mara', home: join(projects, 'films') });
  const chatId = await chatWith(home, id);
  const talk = async (words: string) => {
    for (const [from, to] of [
      [home, laptop],
      [laptop, home],
    ] as const) {
      const start = Date.now();
      await say(from, chatId, `${words} from ${from.data}`);
      await expect.poll(() => linesIn(to, chatId).catch(() => []), soon).toContain(`${words} from ${from.data}`);
      if (process.env.FILE_MB) console.log(`${words}: ${Date.now() - start} ms`);
    }
  };
  await talk('Before');
  for (const host of ['home', 'laptop'] as const) lab.run(host, ...line.split(' '));

  const bytes = (megabytes / films.length) * mebibyte;
  for (const film of films) writeFileSync(join(folders.home, 'films', film), randomBytes(bytes));
  const arrived = () => readdirSync(join(folders.laptop, 'films')).filter((name) => films.includes(name)).length;
  await sleep(3000);
  for (let n = 0; n < 3; n++) await talk(`Meanwhile ${n}`);
  expect(arrived()).toBeLessThan(films.length);
  for (let n = 3; process.env.FILE_MB && arrived() < films.length; n++) await talk(`Meanwhile ${n}`);
  await expect.poll(arrived, { timeout: 200_000 }).toBe(films.length);
});
